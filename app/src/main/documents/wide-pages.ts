/** The pages of a Word file's body turned, so that they are wider than high. Its tables are as wide as the text again. */
export function onWidePages(body: string): string {
  const numberIn = (element: string, name: string) =>
    Number(new RegExp(`\\bw:${name}="(\\d{1,6})"`).exec(element)?.[1] ?? 0)
  const page = body.match(/<w:pgSz\b[^<>]*>/g)?.at(-1) ?? ''
  const [width, height] = [numberIn(page, 'w'), numberIn(page, 'h')]
  if (width === 0 || width >= height) return body
  const edges = body.match(/<w:pgMar\b[^<>]*>/g)?.at(-1) ?? ''
  const beside = numberIn(edges, 'left') + numberIn(edges, 'right')
  const growth = (height - beside) / (width - beside)
  return body
    .replace(/<w:(?:tblW|gridCol|tcW)\b[^<>]*>/g, element =>
      /w:type="(?!dxa)/.test(element)
        ? element
        : element.replace(/\bw:w="(\d+)"/, (_, own) => `w:w="${Math.round(Number(own) * growth)}"`),
    )
    .replace(/<w:pgSz\b[^<>]*>/g, element => {
      const [own, other] = [numberIn(element, 'w'), numberIn(element, 'h')]
      return own < other ? `<w:pgSz w:w="${other}" w:h="${own}" w:orient="landscape"/>` : element
    })
}
