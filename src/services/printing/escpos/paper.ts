import type { PaperSize } from '#platform/bridge/paper.ts';

/** Amounts end a little short of the edge, where many printers would start a new line. */
export const getPrintableWidth = (columns: number): number =>
  columns <= 32 ? Math.max(24, columns - 2) : Math.max(32, columns - 1);

const NARROW_PRINTER = /wari|58|pt-210|mtp|goojprt|bluetooth/i;

/** Where the printer is plugged in, or its address in the network: a 58 in that is none of its paper. */
const PLACE_IN_NAME = /^(usb|wifi) printer \(.*\)$|(\d+\.){3}\d+/gi;

interface PaperFacts {
  name: string;
  paperSize: PaperSize;
  /** Somebody chose it in the printer's settings. */
  paperChosen?: boolean;
}

/** The paper for text and pictures alike. Narrow printers are often stored as 80 mm; their names give them away. */
export const paperOf = ({ name, paperSize, paperChosen }: PaperFacts): PaperSize =>
  !paperChosen && NARROW_PRINTER.test(name.replace(PLACE_IN_NAME, '')) ? '58mm' : paperSize;
