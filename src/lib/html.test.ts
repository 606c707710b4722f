/*
 * Pins how `html` escapes plain values but passes its own results through, so the finished items
 * enter the list unchanged.
 */
import { expect, test } from 'vitest';
import { html } from './html.ts';

test('values are escaped exactly once, however deep the templates nest', () => {
  const items = ['<script>', `Efua's "A&B"`].map((name) => html`<li title='${name}'>${name}</li>`);
  // Zero is printed, while null and false leave nothing.
  expect(String(html`<ul>${items}</ul>${0}${null}${false}${['<b>']}`)).toBe(
    "<ul><li title='&lt;script&gt;'>&lt;script&gt;</li>" +
      "<li title='Efua&#39;s &quot;A&amp;B&quot;'>Efua&#39;s &quot;A&amp;B&quot;</li></ul>0&lt;b&gt;",
  );
});
