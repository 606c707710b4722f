/** A figure and what it counts: "100 g", "1.5 L", "30 pcs". */
const SIZE = /(\d[\d.,]*)\s(\p{L}{1,3}(?![\p{L}\d]))/gu;

const NO_BREAK_SPACE = '\u00a0';

/** A product's name as it is drawn: it never breaks between the "100" and the "g". */
export const wholeSizes = (name: string): string => name.replace(SIZE, `$1${NO_BREAK_SPACE}$2`);
