# -*- coding: utf-8 -*-
"""Puts pictures below the marked paragraphs of a Word document, and prints one line of JSON about it."""
import argparse
import io
import json
import os
import re
import sys

from docx import Document
from docx.enum.text import WD_ALIGN_PARAGRAPH
from docx.image.exceptions import InvalidImageStreamError, UnexpectedEndOfFileError, UnrecognizedImageError
from docx.image.image import Image as WordImage
from docx.oxml import parse_xml
from docx.oxml.ns import qn
from docx.shared import Cm, Emu

try:
    from PIL import Image, ImageOps
except ImportError:
    # Word's usual kinds of pictures go in without it.
    Image = None

ENDINGS = ('.jpg', '.jpeg', '.png', '.bmp', '.gif', '.webp', '.tif', '.tiff')
PARAGRAPHS_LOOKED_BACK = 7
# On the picture's page, for the marked paragraph above it.
ROOM_FOR_MARK = Cm(1.5)
EXIF_ORIENTATION = 274
ASKS_FOR_PICTURE = re.compile(r'图|照片|\b(?:picture|photo|image|figure|diagram|drawing)s?\b', re.I)
# Whoever asks for one of these means the others too.
PICTURE_PLACE = re.compile(r'插入图|^\W*insert (?:picture|photo|image|figure|diagram)s?(?: here)?\s*(?:[:：]|\W*$)', re.I)
# A search word is a mark's text without these.
REMARK = re.compile(r'[（(【\[][^）)】\]]*[）)】\]]')


class Failure(Exception):
    pass


def find_pictures(folder, recurse):
    found = []
    for place, _, names in os.walk(folder):
        found += [os.path.join(place, name) for name in names if name.lower().endswith(ENDINGS)]
        if not recurse:
            break
    return sorted(found, key=picture_order)


def picture_order(path):
    name = os.path.basename(path)
    number = re.search(r'[0-9]+', name)
    return (int(number.group()) if number else 10 ** 9, name.lower())


def is_marked(run):
    try:
        return run.text and (run.bold or str(run.font.color.rgb) not in ('None', '000000', 'FFFFFF'))
    except Exception:
        # A value that python-docx refuses, such as the colour "red" of a web system's export.
        return False


def comments_asking_for_pictures(document):
    """By id. Older versions of the library know no comments."""
    found = {}
    for relation in document.part.rels.values():
        if relation.reltype.endswith('/comments') and not relation.is_external:
            for comment in parse_xml(relation.target_part.blob).iter(qn('w:comment')):
                words = ''.join(text.text or '' for text in comment.iter(qn('w:t')))
                if ASKS_FOR_PICTURE.search(words):
                    found[comment.get(qn('w:id'))] = words
    return found


def texts_with_comments(document):
    """Each paragraph's text and, apart from it, the comments that ask for a picture there."""
    comments = comments_asking_for_pictures(document)
    for paragraph in document.paragraphs:
        ids = [each.get(qn('w:id')) for each in paragraph._p.iter(qn('w:commentReference'))]
        yield paragraph.text, ' '.join(comments[id] for id in ids if id in comments)


def find_anchors(paragraphs, texts, anchor_text):
    commented = {index for index, (_, comments) in enumerate(texts) if comments}
    any_place = PICTURE_PLACE.search(anchor_text)
    by_text = {index for index, (text, _) in enumerate(texts)
               if anchor_text and (anchor_text in text or any_place and PICTURE_PLACE.search(text))}
    marked = by_text or {index for index, each in enumerate(paragraphs) if any(map(is_marked, each.runs))}
    return sorted(commented | marked)


def read_mapping(path):
    try:
        with open(path, encoding='utf-8-sig') as file:
            return {key: str(name) for key, name in json.load(file).items()}
    except (OSError, ValueError, AttributeError):
        return {}


def keyword_near(texts, anchor, mapping):
    """The longest key in the nearest paragraph that holds any, and whether that paragraph is the anchor itself."""
    for index in range(anchor, max(anchor - PARAGRAPHS_LOOKED_BACK, 0) - 1, -1):
        text = ' '.join(texts[index])
        keys = [key for key in mapping if key and (key in text or key in REMARK.sub('', text))]
        if keys:
            return max(keys, key=len), index == anchor
    return None, False


def plan_by_mapping(texts, anchors, pictures, mapping):
    by_name = {os.path.basename(path).lower(): path for path in pictures}
    wishes = [(anchor,) + keyword_near(texts, anchor, mapping) for anchor in anchors]
    plan = []
    # A mark that names a picture itself comes before one whose neighbourhood only mentions it.
    for anchor, keyword, _ in sorted(wishes, key=lambda wish: not wish[2]):
        picture = keyword and by_name.pop(mapping[keyword].lower(), None)
        if picture:
            plan.append((anchor, picture, keyword))
    return sorted(plan)


def has_picture_below(paragraph):
    below = paragraph._p.getnext()
    return below is not None and any(True for _ in below.iter(qn('w:drawing'), qn('pic:pic'), qn('w:pict')))


def put_below(document, anchor, picture, width):
    """Answers what has kept the picture out, if anything has."""
    paragraph = document.add_paragraph()
    paragraph.alignment = WD_ALIGN_PARAGRAPH.CENTER
    # In a document with lines of a fixed height, one line of the picture would show.
    paragraph.paragraph_format.line_spacing = 1.0
    try:
        shape = paragraph.add_run().add_picture(for_word(picture))
    except Exception as error:
        paragraph._p.getparent().remove(paragraph._p)
        return 'failed to embed image %s: %s' % (os.path.basename(picture), reason(error))
    room_across, room_down = room_around(anchor)
    scale = min(min(Cm(width), room_across) / shape.width, room_down / shape.height)
    shape.width, shape.height = Emu(int(shape.width * scale)), Emu(int(shape.height * scale))
    anchor._p.addnext(paragraph._p)


def room_around(paragraph):
    """The width and height of the text on the paragraph's page."""
    section = paragraph._p.xpath(
        '(./w:pPr/w:sectPr | following-sibling::w:p/w:pPr/w:sectPr | following-sibling::w:sectPr)[1]')
    length = lambda name, usual: (getattr(section[0], name) if section else None) or usual
    across = length('page_width', Cm(21)) - length('left_margin', 0) - length('right_margin', 0)
    down = length('page_height', Cm(29.7)) - length('top_margin', 0) - length('bottom_margin', 0)
    return across, max(down - ROOM_FOR_MARK, ROOM_FOR_MARK)


def for_word(path):
    """The picture's file, or a copy that stands upright and is of a kind that Word shows."""
    is_known = is_known_to_word(path)
    if not Image:
        if not is_known:
            raise ValueError('an unusual kind of picture, which only the Python library Pillow can convert')
        return path
    try:
        picture = Image.open(path)
    except Exception:
        if is_known:
            return path
        raise
    with picture:
        is_upright = picture.getexif().get(EXIF_ORIENTATION, 1) in (0, 1)
        if is_known and is_upright and picture.mode != 'CMYK':
            return path
        upright = ImageOps.exif_transpose(picture)
        is_photo = upright.mode in ('RGB', 'CMYK', 'YCbCr', 'L')
        converted = io.BytesIO()
        if is_photo:
            upright.convert('RGB').save(converted, 'JPEG', quality=95)
        else:
            upright.convert('RGBA').save(converted, 'PNG')
        converted.seek(0)
        return converted


def is_known_to_word(path):
    try:
        WordImage.from_file(path)
        return True
    except (InvalidImageStreamError, UnexpectedEndOfFileError, UnrecognizedImageError):
        return False


def reason(error):
    return str(error) or type(error).__name__


def open_document(path):
    try:
        return Document(path)
    except Exception as error:
        raise Failure(
            'cannot open docx (not a real Word file, or the file is held/locked by WPS or Word - '
            'please close it first): ' + reason(error))


def overwrite(path, content):
    """In place, because the script guard lets nothing be moved onto a document outside the task's folder."""
    with open(path, 'rb') as file:
        original = file.read()
    try:
        write_over(path, content)
    except OSError:
        # The file has kept its room on the disk, so this works on a full one too.
        write_over(path, original)
        raise


def write_over(path, content):
    with open(path, 'r+b') as file:
        file.write(content)
        file.truncate()


def save(document, path):
    try:
        # Packed first: the file is touched only when all that goes into it is ready.
        packed = io.BytesIO()
        document.save(packed)
        overwrite(path, packed.getvalue())
    except Exception as error:
        raise Failure(
            'save failed - the file is being held/locked by WPS or Word, please close it first and retry: '
            + reason(error))


def count_pictures(path):
    try:
        return len(Document(path).inline_shapes)
    except Exception:
        return None


def insert(options):
    if not os.path.isfile(options.word):
        raise Failure('word file not found: ' + options.word)
    if not os.path.isdir(options.image_dir):
        raise Failure('image dir not found: ' + options.image_dir)
    pictures = find_pictures(options.image_dir, options.recurse)
    if not pictures:
        raise Failure('no image files found under: ' + options.image_dir)
    document = open_document(options.word)
    paragraphs = document.paragraphs
    texts = list(texts_with_comments(document))
    anchors = find_anchors(paragraphs, texts, options.anchor_text)
    if not anchors:
        raise Failure('no marker paragraphs found in the docx (tried anchor text and bold/blue runs)')

    mapping = read_mapping(options.mapping)
    if mapping:
        plan = plan_by_mapping(texts, anchors, pictures, mapping)
    else:
        plan = [(anchor, picture, '') for anchor, picture in zip(anchors, pictures)]
    if not plan:
        raise Failure('no image could be assigned to any marker paragraph')
    plan = [entry for entry in plan if not has_picture_below(paragraphs[entry[0]])]
    if not plan:
        note = 'all marker paragraphs already have an image below them; nothing to insert (idempotent re-run)'
        return dict(success=True, inserted=0, note=note)

    faults = [put_below(document, paragraphs[anchor], picture, options.max_width) for anchor, picture, _ in plan]
    plan = [entry for entry, fault in zip(plan, faults) if not fault]
    faults = [fault for fault in faults if fault]
    if not plan:
        raise Failure('; '.join(faults))
    save(document, options.word)
    details = [dict(anchor=anchor, image=os.path.basename(picture), keyword=key) for anchor, picture, key in plan]
    outcome = dict(success=True)
    if faults:
        faults.append('the other pictures are in the document')
        outcome = dict(success=False, error='; '.join(faults))
    return dict(
        outcome, inserted=len(plan), pictures_in_docx=count_pictures(options.word), details=details,
        saved_to=options.word)


def main():
    sys.stdout.reconfigure(encoding='utf-8', errors='replace')
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument('--word', required=True)
    parser.add_argument('--image-dir', required=True)
    parser.add_argument('--recurse', action='store_true')
    parser.add_argument('--anchor-text', default='')
    parser.add_argument('--mapping', default='')
    parser.add_argument('--max-width', type=float, default=15.0, help='in cm')
    try:
        result = insert(parser.parse_args())
    except Failure as failure:
        result = dict(success=False, error=str(failure))
    print(json.dumps(result))


if __name__ == '__main__':
    main()
