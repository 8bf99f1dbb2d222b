# -*- coding: utf-8 -*-
"""Puts pictures in their marked places in a Word document, and prints one line of JSON about it."""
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
COLOURS = ('w:color', 'w:highlight', 'w:shd')
HAND_MARKS = COLOURS + ('w:b', 'w:bCs', 'w:i', 'w:iCs', 'w:u')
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
    """Each open mark with its picture. Of several for one mark nobody knows which is meant."""
    own = {}
    for path in pictures:
        own.setdefault(number_of(path, known), []).append(path)
    return [(mark, own[mark['number']][0]) for mark in known['marks']
            if not mark['isDone'] and len(own.get(mark['number'], [])) == 1]


def body_elements(container):
    for element in container:
        if element.tag in CONTAINERS:
            yield from body_elements(element)
        elif isinstance(element.tag, str):
            yield element


def put(document, mark, place, above, picture, width):
    """Below what is known to be `above`, or over a line that becomes its name. Answers what has kept the picture out, if anything has."""
    anchor = Paragraph(place, document._body)
    paragraph = document.add_paragraph()
    paragraph.alignment = WD_ALIGN_PARAGRAPH.CENTER
    # In a document with lines of a fixed height, one line of the picture would show.
    paragraph.paragraph_format.line_spacing = 1.0
    paragraph.paragraph_format.first_line_indent = 0
    try:
        shape = paragraph.add_run().add_picture(for_word(picture))
    except Exception as error:
        paragraph._p.getparent().remove(paragraph._p)
        return 'failed to embed image %s: %s' % (os.path.basename(picture), reason(error))
    room_across, room_down = room_around(anchor)
    scale = min(min(Cm(width), room_across) / shape.width, room_down / shape.height)
    shape.width, shape.height = Emu(int(shape.width * scale)), Emu(int(shape.height * scale))
    # By this the next run knows the place again.
    shape._inline.docPr.set('name', 'mark %s %s' % (mark['number'], os.path.basename(picture)))
    shape._inline.docPr.set('descr', mark['shows'])
    if mark['isLine']:
        paragraph.paragraph_format.keep_with_next = True
        place.addprevious(paragraph._p)
    else:
        above[place].addnext(paragraph._p)
        above[place] = paragraph._p


def give_name(place, mark):
    """What has asked for the picture says what it is. A line of its own without a word goes."""
    texts = list(place.iter(qn('w:t')))
    whole = ''.join(text.text or '' for text in texts)
    start = whole.find(mark['said']) if mark['said'] else -1
    if start < 0:
        return
    end, at, name = start + len(mark['said']), 0, mark['named']
    for text in texts:
        own = text.text or ''
        first, last = max(start - at, 0), min(end - at, len(own))
        at += len(own)
        if first >= last:
            continue
        text.text = own[:first] + name + own[last:]
        text.set(qn('xml:space'), 'preserve')
        name = ''
        look = text.getparent().find(qn('w:rPr'))
        for sign in HAND_MARKS if mark['said'] != mark['named'] else COLOURS:
            for each in look.findall(qn(sign)) if look is not None else []:
                look.remove(each)
    if mark['isLine']:
        if any(text.text and text.text.strip() for text in texts):
            Paragraph(place, None).alignment = WD_ALIGN_PARAGRAPH.CENTER
            Paragraph(place, None).paragraph_format.first_line_indent = 0
        elif not place.findall('.//' + qn('w:sectPr')):
            place.getparent().remove(place)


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
    except PermissionError as error:
        raise Failure('cannot open docx (the file is held/locked by WPS or Word - please close it first): ' + reason(error))
    except Exception as error:
        raise Failure('cannot open docx (not a real Word file, or the disk has failed): ' + reason(error))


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
    except PermissionError as error:
        raise Failure(
            'save failed - the file is being held/locked by WPS or Word, please close it first and retry: '
            + reason(error))
    except Exception as error:
        raise Failure('save failed: ' + reason(error))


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

    plan = [(mark, picture) for mark, picture in paired(pictures, known) if paragraph_of(mark, elements) is not None]
    there = [mark['file'] for mark in marks if mark['isDone']]
    placed = [picture for _, picture in plan]
    known['left'] = [picture for picture in pictures if picture not in placed and os.path.basename(picture) not in there]
    left = dict(left=[os.path.basename(picture) for picture in known['left']])
    if not plan:
        write_down(known, options.mapping)
        if not any(mark['isDone'] for mark in marks):
            raise Failure('no image could be assigned to any marker paragraph')
        note = 'all marker paragraphs already have an image below them; nothing to insert (idempotent re-run)'
        return dict(success=True, inserted=0, note=note, **left)

    # Several of one paragraph stand in the order of their marks.
    above = {elements[mark['element']]: elements[mark['element']] for mark, _ in plan}
    faults = [put(document, mark, elements[mark['element']], above, picture, options.max_width)
              for mark, picture in plan]
    plan = [entry for entry, fault in zip(plan, faults) if not fault]
    faults = [fault for fault in faults if fault]
    if not plan:
        raise Failure('; '.join(faults))
    for mark, picture in plan:
        give_name(elements[mark['element']], mark)
        mark.update(isDone=True, file=os.path.basename(picture))
    save(document, options.word)
    places = {element: place for place, element in enumerate(body_elements(document.element.body))}
    details = [dict(anchor=mark['element'], image=mark['file'], keyword=mark['wish']) for mark, _ in plan]
    for mark in marks:
        mark['element'] = places.get(elements[mark['element']], mark['element'])
    write_down(known, options.mapping)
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
