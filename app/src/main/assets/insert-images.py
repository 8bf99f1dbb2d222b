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
from docx.text.paragraph import Paragraph

try:
    from PIL import Image, ImageOps
except ImportError:
    # Word's usual kinds of pictures go in without it.
    Image = None

ENDINGS = ('.jpg', '.jpeg', '.png', '.bmp', '.gif', '.webp', '.tif', '.tiff')
# On the picture's page, for the marked paragraph above it.
ROOM_FOR_MARK = Cm(1.5)
EXIF_ORIENTATION = 274
# What the text of a document lies in. These are opened, and all other elements counted, as whoever has listed the marks does.
CONTAINERS = [qn(name) for name in ('w:body', 'w:sdt', 'w:sdtContent', 'w:customXml')]
CHINESE = '零一二三四五六七八九'
COUNT = r'[0-9]{1,3}(?:-[0-9]{1,3})*|[一二三四五六七八九十]{1,3}'
# "图3_", "3、", "Picture 12.png" and "图三塔吊", but neither "2号楼" nor "20241203_1".
NUMBER_IN_NAME = re.compile(
    r'^(?:(?:图片?|照片|附图|标注|插图|pictures?|images?|figures?|fig|photos?|pic)[ _.-]*(%s)(?![0-9]|[号层楼期标段区幢栋级年月日])'
    r'|(%s)(?=[ _.、)）-]|$))[ _.、:：)）-]*' % (COUNT, COUNT), re.I)


class Failure(Exception):
    pass


def find_pictures(folder, recurse):
    found = []
    for place, _, names in os.walk(folder):
        found += [os.path.join(place, name) for name in names if name.lower().endswith(ENDINGS)]
        if not recurse:
            break
    return sorted(found)


def count_of(text):
    """"十二" and "012" as "12", and "1-1" as it is."""
    if not text:
        return text
    if not re.match('[一二三四五六七八九十]', text):
        return '-'.join(str(int(part)) for part in text.split('-'))
    tens, is_ten, ones = text.rpartition('十')
    tens = CHINESE.find(tens) if tens else 1
    return str((tens * 10 if is_ten else 0) + (CHINESE.find(ones) if ones else 0))


def read_marks(path):
    try:
        with open(path, encoding='utf-8-sig') as file:
            known = json.load(file)
            return dict(known, marks=[dict(mark, number=count_of(mark['number'])) for mark in known['marks']])
    except (OSError, ValueError, KeyError, TypeError) as error:
        raise Failure('the list of marks cannot be read, give its path with --mapping: ' + reason(error))


def number_of(path, known):
    """Of the picture's mark. Where nobody has told it, the name may, unless another picture is known to belong there."""
    name = os.path.basename(path)
    if name in known['pictures']:
        return count_of(known['pictures'][name])
    found = NUMBER_IN_NAME.match(os.path.splitext(name)[0])
    number = count_of(found.group(1) or found.group(2)) if found else ''
    return '' if number in map(count_of, known['pictures'].values()) else number


def paired(pictures, known):
    """Each mark with its picture. Of several for one mark nobody knows which is meant."""
    own = {}
    for path in pictures:
        own.setdefault(number_of(path, known), []).append(path)
    return [(mark, own[mark['number']][0]) for mark in known['marks'] if len(own.get(mark['number'], [])) == 1]


def body_elements(container):
    for element in container:
        if element.tag in CONTAINERS:
            yield from body_elements(element)
        elif isinstance(element.tag, str):
            yield element


def pictures_below(paragraph):
    """What the pictures directly below it are called."""
    below, found = paragraph.getnext(), []
    while below is not None and any(True for _ in below.iter(qn('w:drawing'), qn('pic:pic'), qn('w:pict'))):
        found.append(next((each.get('descr') or '' for each in below.iter(qn('wp:docPr'))), ''))
        below = below.getnext()
    return found


def put_below(document, anchor, picture, width):
    """Answers what has kept the picture out, if anything has."""
    anchor = Paragraph(anchor, document._body)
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
    shape._inline.docPr.set('descr', os.path.basename(picture))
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
    known = read_marks(options.mapping)
    document = open_document(options.word)
    elements = list(body_elements(document.element.body))
    marks = known['marks']
    if not marks:
        raise Failure('no marker paragraphs found in the docx')

    pairs = paired(pictures, known)
    plan = [(mark, picture) for mark, picture in pairs if paragraph_of(mark, elements) is not None]
    placed = [picture for _, picture in plan]
    known['left'] = [picture for picture in pictures if picture not in placed]
    left = dict(left=[os.path.basename(picture) for picture in known['left']])
    if not plan:
        write_down(known, options.mapping)
        raise Failure('no image could be assigned to any marker paragraph')
    plan = [entry for entry in plan if not is_there(*entry, marks=marks, elements=elements)]
    if not plan:
        write_down(known, options.mapping)
        note = 'all marker paragraphs already have an image below them; nothing to insert (idempotent re-run)'
        return dict(success=True, inserted=0, note=note, **left)

    # The last one first, so that those of one paragraph stand in its order.
    faults = [put_below(document, paragraph_of(mark, elements), picture, options.max_width)
              for mark, picture in reversed(plan)][::-1]
    plan = [entry for entry, fault in zip(plan, faults) if not fault]
    faults = [fault for fault in faults if fault]
    if not plan:
        raise Failure('; '.join(faults))
    save(document, options.word)
    places = {element: place for place, element in enumerate(body_elements(document.element.body))}
    for mark in marks:
        mark['element'] = places[elements[mark['element']]]
    write_down(known, options.mapping)
    details = [dict(anchor=mark['element'], image=os.path.basename(picture), keyword=mark['wish'])
               for mark, picture in plan]
    outcome = dict(success=True)
    if faults:
        faults.append('the other pictures are in the document')
        outcome = dict(success=False, error='; '.join(faults))
    return dict(
        outcome, inserted=len(plan), pictures_in_docx=count_pictures(options.word), details=details, **left,
        saved_to=options.word)


def paragraph_of(mark, elements):
    """None for a mark in a table or a box."""
    if mark['element'] >= len(elements):
        raise Failure('the document has changed since its marks were listed')
    element = elements[mark['element']]
    return element if element.tag == qn('w:p') and not mark['isInside'] else None


def is_there(mark, picture, marks, elements):
    below = pictures_below(elements[mark['element']])
    return os.path.basename(picture) in below or len(below) >= sum(
        other['element'] == mark['element'] for other in marks)


def write_down(known, path):
    """For whoever tells the user, and for another run."""
    with open(path, 'w', encoding='utf-8') as file:
        json.dump(known, file, ensure_ascii=False)


def main():
    sys.stdout.reconfigure(encoding='utf-8', errors='replace')
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument('--word', required=True)
    parser.add_argument('--image-dir', required=True)
    parser.add_argument('--recurse', action='store_true')
    parser.add_argument('--anchor-text', default='', help='not needed any more')
    parser.add_argument('--mapping', default='', help='the marks, and whose the pictures are')
    parser.add_argument('--max-width', type=float, default=15.0, help='in cm')
    try:
        result = insert(parser.parse_args())
    except Failure as failure:
        result = dict(success=False, error=str(failure))
    print(json.dumps(result))


if __name__ == '__main__':
    main()
