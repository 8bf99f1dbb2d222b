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
from docx.oxml.ns import qn
from docx.shared import Cm

ENDINGS = ('.jpg', '.jpeg', '.png', '.bmp', '.gif', '.webp', '.tif', '.tiff')
PARAGRAPHS_LOOKED_BACK = 7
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


def find_anchors(paragraphs, anchor_text):
    by_text = [index for index, each in enumerate(paragraphs) if anchor_text and anchor_text in each.text]
    return by_text or [index for index, each in enumerate(paragraphs) if any(map(is_marked, each.runs))]


def read_mapping(path):
    try:
        with open(path, encoding='utf-8-sig') as file:
            return {key: str(name) for key, name in json.load(file).items()}
    except (OSError, ValueError, AttributeError):
        return {}


def keyword_near(paragraphs, anchor, mapping):
    """The longest key in the nearest paragraph that holds any, and whether that paragraph is the anchor itself."""
    for index in range(anchor, max(anchor - PARAGRAPHS_LOOKED_BACK, 0) - 1, -1):
        text = paragraphs[index].text
        keys = [key for key in mapping if key and (key in text or key in REMARK.sub('', text))]
        if keys:
            return max(keys, key=len), index == anchor
    return None, False


def plan_by_mapping(paragraphs, anchors, pictures, mapping):
    by_name = {os.path.basename(path).lower(): path for path in pictures}
    wishes = [(anchor,) + keyword_near(paragraphs, anchor, mapping) for anchor in anchors]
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
    paragraph = document.add_paragraph()
    paragraph.alignment = WD_ALIGN_PARAGRAPH.CENTER
    # In a document with lines of a fixed height, one line of the picture would show.
    paragraph.paragraph_format.line_spacing = 1.0
    try:
        paragraph.add_run().add_picture(picture, width=Cm(width))
    except Exception as error:
        raise Failure('failed to embed image %s: %s' % (os.path.basename(picture), reason(error)))
    anchor._p.addnext(paragraph._p)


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
    anchors = find_anchors(paragraphs, options.anchor_text)
    if not anchors:
        raise Failure('no marker paragraphs found in the docx (tried anchor text and bold/blue runs)')

    mapping = read_mapping(options.mapping)
    if mapping:
        plan = plan_by_mapping(paragraphs, anchors, pictures, mapping)
    else:
        plan = [(anchor, picture, '') for anchor, picture in zip(anchors, pictures)]
    if not plan:
        raise Failure('no image could be assigned to any marker paragraph')
    plan = [entry for entry in plan if not has_picture_below(paragraphs[entry[0]])]
    if not plan:
        note = 'all marker paragraphs already have an image below them; nothing to insert (idempotent re-run)'
        return dict(success=True, inserted=0, note=note)

    for anchor, picture, _ in plan:
        put_below(document, paragraphs[anchor], picture, options.max_width)
    save(document, options.word)
    details = [dict(anchor=anchor, image=os.path.basename(picture), keyword=key) for anchor, picture, key in plan]
    return dict(
        success=True, inserted=len(plan), pictures_in_docx=count_pictures(options.word), details=details,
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
