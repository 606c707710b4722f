import { PAPER_CONFIG, type PaperSize } from '#platform/bridge/paper.ts';
import { ESCPOS } from './commands.ts';
import { getPrintableWidth } from './paper.ts';
import { hasWesternLetters, type PrinterCommands } from './profiles.ts';
import { columnsOf, plainLetters, spread, wrap } from './text.ts';

type MaybeText = string | false | null | undefined;

/** A job being written, from the printer's reset to the cut. Text gets in only as printable lines. */
export class Slip {
  readonly columns: number;
  /** Where amounts end. */
  readonly width: number;
  readonly #commands: PrinterCommands;
  #job: string;

  constructor(commands: PrinterCommands, paperSize: PaperSize, scaleFactor?: number) {
    this.columns = PAPER_CONFIG[paperSize].charactersPerLine;
    this.width = getPrintableWidth(this.columns);
    this.#commands = commands;
    this.#job = commands.init + (scaleFactor && scaleFactor !== 1 ? ESCPOS.LINE_SPACING(30 * scaleFactor) : '');
  }

  #add(part: string): this {
    this.#job += part;
    return this;
  }

  #between(on: string, text: string, off: string): this {
    const columns = on.includes(ESCPOS.DOUBLE_SIZE) ? this.columns / 2 : this.columns;
    return this.#add(on).#write(text, columns).#add(off);
  }

  #write(text: MaybeText, columns: number): this {
    const written = text && !hasWesternLetters(this.#commands) ? plainLetters(text) : text;
    if (written) for (const line of wrap(written, columns)) this.#add(line).blank();
    return this;
  }

  align(side: 'left' | 'center' | 'right'): this {
    return this.#add(this.#commands[side]);
  }

  /** A line for each text that is not empty, or more where it is too long. */
  lines(...texts: MaybeText[]): this {
    for (const text of texts) this.#write(text, this.columns);
    return this;
  }

  blank(count = 1): this {
    return this.#add(this.#commands.lineFeed.repeat(count));
  }

  rule(mark: '-' | '=' = '-'): this {
    return this.lines(mark.repeat(this.columns));
  }

  /** The label at the left and the value at the right, to be printed in any style. */
  row(label: string, value: string): string {
    return spread(label, value, this.width);
  }

  total(label: string, value: MaybeText): this {
    if (!value) return this;
    const row = this.row(label, value);
    if (columnsOf(row) <= this.columns) return this.lines(row);
    // The label breaks, so that the amount stays in its column.
    const above = wrap(label, this.width - columnsOf(value) - 1);
    const last = above.pop() ?? '';
    return this.lines(...above, this.row(last, value));
  }

  bold(text: string): this {
    return this.#between(this.#commands.boldOn, text, this.#commands.boldOff);
  }

  underlined(text: string): this {
    return this.#between(this.#commands.underlineOn, text, this.#commands.underlineOff);
  }

  /** The size comes first, because setting it also switches bold off. */
  heading(text: string, size = this.#commands.doubleHeight): this {
    const { boldOn, boldOff, normalSize } = this.#commands;
    return this.#between(size + boldOn, text, normalSize + boldOff);
  }

  large(text: string): this {
    return this.#between(ESCPOS.DOUBLE_SIZE, text, this.#commands.normalSize);
  }

  qr(text: string): this {
    return this.#add(this.#commands.qrCode(text)).blank();
  }

  /** Feeds the last line past the blade, cuts, and answers the job. */
  cut(feedLines: number): string {
    return this.#job + this.#commands.left + ESCPOS.FEED_LINES(feedLines) + this.#commands.cut;
  }
}
