// Pages that are not the receipt of a sale: the two test pages and a plain list of lines.
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import type { PaperSize } from '#platform/bridge/paper.ts';
import { getProfileById } from './profiles.ts';
import { Slip } from './slip.ts';
import { spread } from './text.ts';

interface LineReceipt {
  header?: string;
  /**
   * A right text makes the line a row with two ends. A line with neither text prints as an empty
   * one.
   */
  lines: { left: string; right?: string; bold?: boolean }[];
  qrCode?: string;
  footer?: string;
}

const localNow = (): string => formatStoreDateTime(nowMs());
/**
 * The width is fixed at 31, one short of the 32 columns of 58 mm paper, so on wider paper the
 * sample amounts stop well before the edge.
 */
const sampleRow = (label: string, amount: string): string => spread(label, amount, 31);

/**
 * Exercises each style with the commands of the chosen profile, so a faulty print shows which
 * command the printer does not follow. An unknown profileId prints the standard page, and the name
 * in the "Profile" line shows it.
 */
export function generateTestPayload(profileId: string, paperSize: PaperSize = '80mm'): string {
  const profile = getProfileById(profileId);
  const slip = new Slip(profile.commands, paperSize);
  slip.align('center').heading('TEST PRINT').blank();
  slip.lines(`Profile: ${profile.name}`, `Paper: ${paperSize}`).blank();
  slip.align('left').rule().blank();
  slip.bold('Bold Text Test').underlined('Underlined Text').blank();
  // An alignment holds until the next one, so each must be set before the text it is meant for.
  slip.lines('Left Aligned').align('center').lines('Center Aligned').align('right').lines('Right Aligned');
  slip.align('left').blank().rule().blank();
  slip.lines(sampleRow('Item Name', '$10.00'), sampleRow('Another Item', '$5.50')).blank();
  slip.rule('=').bold(sampleRow('TOTAL', '$15.50')).blank();
  slip.align('center').lines('Scan to verify:').qr('PRINTER_TEST_OK').blank();
  slip.lines('If you can read this clearly,', 'your printer is working!').blank();
  // cut must come last, as it returns the finished string and not the slip.
  return slip.lines(localNow()).cut(2);
}

/** The test page of a printer without a profile. */
export function formatTestReceipt(paperSize: PaperSize = '80mm', printerName?: string): string {
  const slip = new Slip(getProfileById().commands, paperSize);
  // Double size halves the columns: on 58 mm paper 16 remain, enough for the 12 characters of this
  // title.
  slip.align('center').large('PRINTER TEST').rule('=').blank().align('left');
  slip.lines(`Date: ${localNow()}`, `Paper: ${paperSize}`, `Characters/Line: ${slip.columns}`);
  // Without a name, lines skips the entry and just the blank line is printed.
  slip.lines(printerName && `Printer: ${printerName}`).blank();
  slip.rule().lines('FORMATTING TESTS:').bold('Bold Text').underlined('Underlined Text');
  slip.align('center').lines('Centered Text').align('right').lines('Right Aligned').align('left');
  // The standard profile has western letters, so Slip does not reduce these to plain ones
  // beforehand.
  slip.rule().lines('SPECIAL CHARACTERS:', '₵ £ € $ ¥ ₦', 'ñ ü ö ä').blank();
  slip.rule().align('center').lines('QR CODE TEST:').qr('https://example.com/test').align('left').rule('=');
  return slip.align('center').lines('Test Successful!', 'Tavo POS System').cut(3);
}

/**
 * Header, QR code and footer each bring their own blank line, so leaving one out leaves no gap.
 */
export function generateLineReceiptPayload(
  profileId: string,
  receipt: LineReceipt,
  paperSize: PaperSize = '80mm',
): string {
  const slip = new Slip(getProfileById(profileId).commands, paperSize);
  if (receipt.header) slip.align('center').heading(receipt.header).blank();
  // Set even without a header, because the rows are padded with spaces and would shift if centred.
  slip.align('left');
  for (const { left, right, bold } of receipt.lines) {
    // Spreads over the full columns, whereas Slip's own row stops at the narrower width.
    const text = right ? spread(left, right, slip.columns) : left;
    if (!text) slip.blank();
    else if (bold) slip.bold(text);
    else slip.lines(text);
  }
  if (receipt.qrCode) slip.blank().align('center').qr(receipt.qrCode);
  // The alignment is set again here, since there may have been no QR code to centre before it.
  if (receipt.footer) {
    slip.blank().align('center');
    // Each line of the footer is wrapped by itself. Empty ones are skipped, so two breaks in a row
    // leave no gap on paper.
    slip.lines(...receipt.footer.split('\n'));
  }
  return slip.cut(3);
}
