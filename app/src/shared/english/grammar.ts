/** What phrases can't know, because a number stands between them: that one is no plural, and where an ordinal goes. */

const COUNTED =
  'address|branch|call|character|chunk|draft|entity|entry|event|file|group|hop|line|link|loop|member|minute|model|node|operation|parameter|piece|point|recording|redo|relation|round|rule|script|skill|source|step|team|thing|time|token|tool|triple|variable'

const SINGULARS = new Map(
  COUNTED.split('|').map(noun => [`${noun.replace(/y$/, 'ie').replace(/(ch|s)$/, '$1e')}s`, noun]),
)

/** Not before "are", which would have to change too. */
const ONE_OF = /(?<![\w.,#/-])(1 +(?:(?:AI|new|system|tool|unusable) )?)([a-z]+s)\b(?! are)/g

/** The phrases make "#2 step" of 第 2 步. */
const ORDINAL = /#(\d+) (link|node|repair|round|step)\b/g

export const withGrammar = (english: string): string =>
  english
    .replace(ONE_OF, (_, one, noun) => one + (SINGULARS.get(noun) ?? noun))
    .replace(ORDINAL, (_, place, noun) => `${noun[0].toUpperCase()}${noun.slice(1)} ${place}`)
