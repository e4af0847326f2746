/** Whether a link's words only number a source, as in [1] or [[1]]. Years and prices have more digits, or a sign. */
export const isSourceNumber = (words: string) => /^(\d{1,2}|\[\d{1,2}\])$/.test(words.trim());
