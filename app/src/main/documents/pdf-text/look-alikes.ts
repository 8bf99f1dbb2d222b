/** Some fonts name a character by the radical that looks like it, so that a search for 水 wouldn't find ⽔. */

const RADICALS =
  '⺟母⺠民⺩王⺫罒⺴囗⺸羊⺻聿⺼肉⻁虎⻄西⻅见⻆角⻇𧢲⻈讠⻉贝⻋车⻌辶⻐钅⻑長⻒镸⻓长⻔门⻖阝⻘青⻙韦⻚页⻛风⻜飞⻝食⻟飠⻠饣⻢马⻣骨⻤鬼⻥鱼⻦鸟⻧卤⻨麦⻩黄⻪黾⻫斉⻬齐⻭歯⻮齿⻯竜⻰龙⻲亀⻳龟'
const signs = [...RADICALS]
const CHARACTERS = new Map(signs.flatMap((sign, index) => (index % 2 ? [] : [[sign, signs[index + 1]!]])))

export const withoutLookAlikes = (text: string): string =>
  text.replace(/[\u2e80-\u2fdf\uf900-\ufaff]/g, sign => CHARACTERS.get(sign) ?? sign.normalize('NFKC'))
