/** The rolls that receipts are printed on. Forms, texts, pictures and the desktop's pages follow this list. */
export const PAPER_CONFIG = {
  '80mm': { charactersPerLine: 48, dotsPerLine: 576, widthMm: 80 },
  '58mm': { charactersPerLine: 32, dotsPerLine: 384, widthMm: 58 },
} as const;

export type PaperSize = keyof typeof PAPER_CONFIG;

export const PAPER_SIZES = Object.keys(PAPER_CONFIG) as PaperSize[];
