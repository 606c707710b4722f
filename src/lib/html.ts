const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

/** Safe between tags and inside a double-quoted attribute. */
export const escapeHtml = (text: string): string => text.replace(/[&<>"]/g, (mark) => ENTITIES[mark] ?? mark);

/** Markup that `html` inserts as it is. A class, so that no parsed JSON can pass for it. */
class Html {
  readonly #markup: string;

  constructor(markup: string) {
    this.#markup = markup;
  }

  toString(): string {
    return this.#markup;
  }
}

export type { Html };

type HtmlValue = Html | string | number | false | null | undefined | readonly HtmlValue[];

function markupOf(value: HtmlValue): string {
  if (value instanceof Html) return value.toString();
  if (Array.isArray(value)) return value.map(markupOf).join('');
  return value == null || value === false ? '' : escapeHtml(String(value)).replaceAll("'", '&#39;');
}

/** A template that escapes every value except other `html`. Lists are joined; null and false leave nothing. */
export const html = (parts: TemplateStringsArray, ...values: HtmlValue[]): Html =>
  new Html(String.raw({ raw: parts }, ...values.map(markupOf)));

/** For markup that is escaped already. Never for what a user or the cloud supplied. */
export const trustedHtml = (markup: string): Html => new Html(markup);

/** A whole page, ready for `printDocument`. `styles` is not escaped. */
export const htmlDocument = (title: string, styles: string, body: Html): string =>
  `<!DOCTYPE html><html lang="en"><head><meta charset="utf-8">` +
  `<meta name="viewport" content="width=device-width, initial-scale=1">` +
  `<title>${escapeHtml(title)}</title><style>${styles}</style></head><body>${body}</body></html>`;
