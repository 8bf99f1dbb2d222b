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
NUMBER_IN_REPORT = re.compile(
    r'(?:标注|编号|第|\bmark|\bno\.?)\s*(%s)(?![0-9])|^[\s|*]*(%s)\s*\|' % (COUNT, COUNT), re.I)
PHRASES = re.compile(r'[：:，,。；;|→←、"“”()（）【】*`\n]| - |\s{2,}')
DENIED = re.compile(
    r'未找到|未命中|没有找到|没找到|无匹配|不匹配|不符|不是|未使用|跳过|\b(?:not|none|no match|without|unused|skipped)\b', re.I)
# How sure it is whose a picture is.
SAID, AGREED, NAMED, NUMBERED, NOT_TOLD = 5, 4, 3, 2, 0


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


def count_of(text):
    """"十二" and "012" as "12", and "1-1" as it is."""
    if not re.match('[一二三四五六七八九十]', text):
        return '-'.join(str(int(part)) for part in text.split('-'))
    tens, is_ten, ones = text.rpartition('十')
    tens = CHINESE.find(tens) if tens else 1
    return str((tens * 10 if is_ten else 0) + (CHINESE.find(ones) if ones else 0))


def plain(text):
    # "二号楼" and "2号楼" are one.
    text = re.sub('[一二三四五六七八九十]{1,3}(?=[号层楼期标段区幢栋级])', lambda found: count_of(found.group()), text)
    return re.sub(r'[\s*_`"“”\'‘’《》【】()（）-]+', '', text).lower()


def read_marks(path):
    try:
        with open(path, encoding='utf-8-sig') as file:
            known = json.load(file)
            return dict(known, marks=[dict(mark, number=count_of(mark['number'])) for mark in known['marks']])
    except (OSError, ValueError, KeyError, TypeError) as error:
        raise Failure('the list of marks cannot be read, give its path with --mapping: ' + reason(error))


def marks_held(text, marks):
    """Those whose wish the text holds. The longer one counts: who says "基坑支护" doesn't say "基坑"."""
    rest, found = plain(text), []
    for mark in sorted(marks, key=lambda mark: -len(plain(mark['wish']))):
        wish = plain(mark['wish'])
        if wish and (wish in rest or any(plain(other['wish']) == wish for other in found)):
            rest = rest.replace(wish, '|')
            found.append(mark)
    return found


def marks_called(name, marks):
    """Those that a name is the wish of, or else a shorter form of it."""
    words = plain(name)
    exact = [mark for mark in marks if words and words == plain(mark['wish'])]
    return exact or [mark for mark in marks if is_short_for(words, plain(mark['wish']))]


def is_short_for(words, wish):
    """"塔吊布置" for "塔吊平面布置图", and "围挡" for "现场围挡效果图"."""
    if len(words) < 2 or words[0] != wish[:1] or not re.search('[\u4e00-\u9fff]', words):
        return len(words) > 2 and words in wish or len(words) == 2 and words in subject_of(wish)
    rest = iter(wish)
    return all(letter in rest for letter in words)


def subject_of(wish):
    """Without the kind of picture, which many marks share."""
    return re.sub('(?:[示意效果布置平立剖面线路流程详]{0,6}图片?|照片)$', '', wish)


def mark_alike(text, marks):
    """The one of whose subject it says most, as "塔吊基础用的是" does of "塔吊基础详图". Two letters could be anything's."""
    words = plain(text)
    lengths = [longest_shared(subject_of(plain(mark['wish'])), words) for mark in marks]
    longest = max(lengths, default=0)
    return marks[lengths.index(longest)] if longest > 0 and lengths.count(longest) == 1 else None


def longest_shared(subject, words):
    length = 0
    for at in range(len(subject)):
        while at + length < len(subject) and subject[at:at + length + 1] in words:
            length += 1
    least = 3 if re.search('[\u4e00-\u9fff]', subject) else 5
    return length if length >= least or 1 < length == len(subject) else 0


def marks_named(text, marks):
    called = {mark['number']: mark for phrase in PHRASES.split(text) for mark in marks_called(phrase, marks)}
    held = marks_held(text, marks)
    # A short name may hold another mark's wish, as "深基坑开挖" does.
    return list(called.values()) if len(called) == 1 and len(held) < 2 else held or list(called.values())


def mark_in(text, marks):
    """The one mark that a piece of a report speaks of."""
    numbers = [count_of(one or other) for one, other in NUMBER_IN_REPORT.findall(text)]
    numbered = [mark for mark in marks if mark['number'] in numbers]
    named = marks_named(text, marks)
    both = [mark for mark in named if mark in numbered]
    for found in (both, named, numbered):
        if found:
            return found[0] if len(found) == 1 else None
    return mark_alike(text, marks)


def claims_in(report, marks, names):
    """Which mark a report gives to each picture that it names."""
    any_name = '|'.join(re.escape(name) for name in sorted(names, key=len, reverse=True))
    claims, pieces = {}, []
    for line in report.splitlines():
        parts = re.split('(%s)' % any_name, line, flags=re.I)
        files, texts = parts[1::2], parts[0::2]
        if len(set(map(str.lower, files))) == 1:
            around = ' '.join(texts)
            clause = re.split('[。；;，,]', texts[0])[-1] + ' ' + re.split('[。；;]', texts[1])[0]
            mark = mark_in(clause, marks) or mark_in(around, marks)
            if DENIED.search(clause):
                continue
            if mark:
                claims[files[0].lower()] = mark
                pieces = []
                continue
        in_clauses = claims_in_clauses(line, any_name, marks)
        if in_clauses:
            claims.update(in_clauses)
            continue
        pieces += [piece for pair in zip(texts, files + ['']) for piece in (('text', pair[0]), ('file', pair[1])) if piece[1]]
        claims.update(claims_in_turn(pieces, marks))
    return claims


def claims_in_clauses(line, any_name, marks):
    """Where each clause that names a picture says whose it is. Otherwise nothing."""
    for end in ('[。；;]', '[。；;，,]'):
        claims = {}
        for clause in re.split(end, line):
            files = re.findall(any_name, clause, flags=re.I)
            mark = files and mark_in(re.sub(any_name, '，', clause, flags=re.I), marks)
            if files and not DENIED.search(clause):
                claims[files[0].lower()] = mark if len(files) == 1 else None
        if all(claims.values()):
            return claims
    return {}


def claims_in_turn(pieces, marks):
    """Of files and words in turn, the words come either always before their file or always behind it."""
    told = [(kind, mark_in(text, marks) if kind == 'text' else text.lower()) for kind, text in pieces]
    told = [piece for piece in told if piece[1]]
    if told and told[0][0] == 'file':
        told.reverse()
    claims, last = {}, None
    for kind, value in told:
        if kind == 'text':
            last = value
        elif last:
            claims[value], last = last, None
    return claims


def mark_of(path, marks, claims):
    """The picture's mark, and how sure that is."""
    name = os.path.basename(path)
    if name.lower() in claims:
        return claims[name.lower()], SAID
    stem = os.path.splitext(name)[0]
    found = NUMBER_IN_NAME.match(stem)
    number = found and count_of(found.group(1) or found.group(2))
    numbered = next((mark for mark in marks if mark['number'] == number), None)
    words = stem[found.end():] if found else stem
    called = marks_called(words, marks)
    named = called or marks_held(words, marks)
    if numbered and (numbered in named or not named or not called and is_alike(plain(words), plain(numbered['wish']))):
        return numbered, AGREED if numbered in named else NUMBERED
    # Some number what they have found, and leave out what they haven't.
    if len(named) == 1 and (called or not numbered):
        return named[0], NAMED
    # Its number says one thing and its name another.
    return None, NAMED if numbered or named else NOT_TOLD


def is_alike(words, wish):
    return any(wish[at:at + 2] in words for at in range(len(wish) - 1))


def paired(marks, pictures, reports):
    """Each picture with its mark. The order tells something only where nothing else does and no picture is missing."""
    names = [os.path.basename(path) for path in pictures]
    claims = {}
    for report in reports:
        claims = dict(claims_in(report, marks, names), **claims)
    found = [(path,) + mark_of(path, marks, claims) for path in pictures]
    if len(marks) == len(pictures) and all(certainty == NOT_TOLD for _, _, certainty in found):
        return list(zip(marks, in_order_told(pictures, reports)))
    plan = []
    for mark in marks:
        own = [(certainty, path) for path, its, certainty in found if its is mark]
        best = [path for certainty, path in own if certainty == max(own)[0]]
        if len(best) == 1:
            plan.append((mark, best[0]))
    return plan


def in_order_told(pictures, reports):
    """As a report numbers them, or as their names count on. Random names tell no order."""
    for report in reports:
        numbered = {}
        for line in report.splitlines():
            number = re.match(r'[\s*]*([0-9]{1,3})[.、)）:：]', line)
            named = [path for path in pictures if os.path.basename(path).lower() in line.lower()]
            if number and len(named) == 1:
                numbered[int(number.group(1))] = named[0]
        if sorted(numbered) == list(range(1, len(pictures) + 1)):
            return [numbered[number] for number in sorted(numbered)]
    stems = [os.path.splitext(os.path.basename(path))[0] for path in pictures]
    is_series = len({re.sub('[0-9]+', '0', stem) for stem in stems}) == 1 or all(len(stem) == 1 for stem in stems)
    return pictures if is_series else []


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

    pairs = paired(marks, pictures, known['reports'])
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
    parser.add_argument('--mapping', default='', help='the marks, and what was said of their pictures')
    parser.add_argument('--max-width', type=float, default=15.0, help='in cm')
    try:
        result = insert(parser.parse_args())
    except Failure as failure:
        result = dict(success=False, error=str(failure))
    print(json.dumps(result))


if __name__ == '__main__':
    main()
