// The commands of each family of printers.
import { ESC, ESCPOS, FS, GS, LF } from './commands.ts';

/**
 * One printer's vocabulary, as strings that are ready to send. Slip puts them around its text
 * without looking inside, apart from init and the size commands.
 */
export interface PrinterCommands {
  init: string;
  left: string;
  center: string;
  right: string;
  boldOn: string;
  boldOff: string;
  underlineOn: string;
  underlineOff: string;
  doubleHeight: string;
  normalSize: string;
  lineFeed: string;
  cut: string;
  qrCode(text: string): string;
  /**
   * Optional, as is beep: a profile without one sends nothing for it.
   */
  openDrawer?: string;
  beep?: string;
}

interface PrinterProfile {
  name: string;
  commands: PrinterCommands;
}

/** What every ESC/POS printer understands. */
export const BASIC_COMMANDS: PrinterCommands = {
  init: ESCPOS.INIT,
  left: ESCPOS.ALIGN_LEFT,
  center: ESCPOS.ALIGN_CENTER,
  right: ESCPOS.ALIGN_RIGHT,
  boldOn: ESCPOS.BOLD_ON,
  boldOff: ESCPOS.BOLD_OFF,
  underlineOn: ESCPOS.UNDERLINE_ON,
  underlineOff: ESCPOS.UNDERLINE_OFF,
  doubleHeight: ESCPOS.DOUBLE_HEIGHT,
  normalSize: ESCPOS.NORMAL_SIZE,
  lineFeed: LF,
  cut: ESCPOS.CUT_PARTIAL,
  // Modules of 4 dots, smaller than the default 6 of ESCPOS.QR_CODE.
  qrCode: (text) => ESCPOS.QR_CODE(text, 4, 1),
};

// Without it "é" and "·" come out as line drawings, or pair up into Chinese characters.
const WESTERN_LETTERS = `${ESC}t\x10`;
/** Otherwise only plain letters come out right on every printer. */
export const hasWesternLetters = ({ init }: PrinterCommands): boolean => init.includes(WESTERN_LETTERS);
const SINGLE_BYTE_MODE = `${FS}.`;

/**
 * The spread comes first so that the longer init replaces the basic one.
 */
const STANDARD = {
  ...BASIC_COMMANDS,
  init: ESCPOS.INIT + WESTERN_LETTERS,
  openDrawer: `${ESC}p\x00\x19\xfa`,
};
/**
 * The whole init is written anew, because the reset must stay in front: after the other two it
 * would undo them.
 */
const CHINESE = { ...STANDARD, init: ESCPOS.INIT + SINGLE_BYTE_MODE + WESTERN_LETTERS };
const XPRINTER = { ...CHINESE, beep: `${ESC}B\x02\x02` };

/**
 * The legacy profile builds on BASIC_COMMANDS, so it has no drawer command and no western letters,
 * and Slip reduces its text to plain letters.
 */
export const PRINTER_PROFILES = {
  xprinter_80mm: { name: 'XPrinter 80mm', commands: XPRINTER },
  xprinter_58mm: { name: 'XPrinter 58mm', commands: XPRINTER },
  escpos_chinese: { name: 'ESC/POS (Chinese)', commands: CHINESE },
  escpos_standard: { name: 'ESC/POS Standard', commands: STANDARD },
  escpos_legacy: { name: 'ESC/POS Legacy', commands: { ...BASIC_COMMANDS, cut: `${GS}V\x00` } },
} satisfies Record<string, PrinterProfile>;

/**
 * A Map finds its own entries alone, so an id such as "constructor" gets no inherited property.
 */
const PROFILES = new Map<string | undefined, PrinterProfile>(Object.entries(PRINTER_PROFILES));

/**
 * An unknown or missing id quietly gets the standard profile, so renaming a key changes the
 * commands of printers stored under the old one.
 */
export const getProfileById = (id?: string): PrinterProfile => PROFILES.get(id) ?? PRINTER_PROFILES.escpos_standard;

export function applyPrintHardwareCommands(
  job: string,
  { openDrawer = '', beep = '' }: PrinterCommands,
  options: { openCashDrawer?: boolean; beep?: boolean },
): string {
  // The drawer opens before the printing starts and the beep follows the end of the job. Asking
  // for either on a profile that lacks it changes nothing.
  return (options.openCashDrawer ? openDrawer : '') + job + (options.beep ? beep : '');
}

/**
 * The reset goes first, as this payload is sent without a job. Null tells the caller that the
 * profile cannot open a drawer, as with the legacy one.
 */
export const buildCashDrawerKickPayload = ({ init, openDrawer }: PrinterCommands): string | null =>
  openDrawer ? init + openDrawer : null;
