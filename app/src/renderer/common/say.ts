/** For what stands in an attribute or a field, where nothing is translated by itself. */
export const say = (text: string): string => __i18n.translateText(text)
