/**
 * In the page: words that are cut off, broken, too small, out of sight or written over one another, controls that
 * something covers, two next steps, and a page that is a little too wide. Names and amounts may end in an ellipsis and
 * strips of chips may scroll: both are meant.
 */
export function findMisfits(): string[] {
  const found = new Set<string>();
  const TOLERANCE = 1.5;
  /** In pixels. The labels of the bar under a phone's page are as large as its tabs are wide, a slip's as its paper is. */
  const SMALLEST_WORDS = 12;
  const report = (fault: string, element: Element, words = element.textContent ?? '') => {
    const place = [element, element.parentElement, element.parentElement?.parentElement]
      .map((part) => part?.getAttribute('class')?.split(' ').at(-1) || part?.localName)
      .join(' < ');
    found.add(`${fault}: "${words.trim().replace(/\s+/g, ' ').slice(0, 50)}" (${place})`);
  };
  const LAYERS = '[role=dialog], [role=alertdialog], [role=menu]';
  const layer = [...document.querySelectorAll(LAYERS)].findLast((each) => each.checkVisibility());
  const isShown = (element: Element) =>
    element.checkVisibility({ visibilityProperty: true, opacityProperty: true }) &&
    !element.closest('.sr, [inert]') &&
    // Seen only while the keyboard is on it.
    getComputedStyle(element).clipPath !== 'inset(50%)' &&
    (layer?.contains(element) ?? true);
  const clips = (style: CSSStyleDeclaration) => style.overflowX !== 'visible';
  const scrolls = (style: CSSStyleDeclaration) => /auto|scroll/.test(style.overflowX);
  const isPainted = (style: CSSStyleDeclaration) =>
    style.backgroundImage !== 'none' ||
    !/^(transparent|rgba\(.*, 0\))$/.test(style.backgroundColor) ||
    (style.borderLeftWidth !== '0px' && style.borderRightWidth !== '0px');

  /** Fixed words and a table's figures must stand there whole; what people typed may be shortened. */
  const FIXED_WORDS = 'h1, h2, th, td[data-align=right], dt, label, legend, [role=status], [role=tab], [class*=_btn]';

  function checkWidth(words: Element, text: string, box: DOMRect): void {
    // A count hangs on its button's corner.
    let isPlaced = false;
    for (let part: Element | null = words; part; part = part.parentElement) {
      const style = getComputedStyle(part);
      if (style.display === 'contents') continue;
      const edge = part.getBoundingClientRect();
      const isOutside = box.left < edge.left - TOLERANCE || box.right > edge.right + TOLERANCE;
      if (isOutside && scrolls(style)) {
        if (words.closest('th')) report('column out of sight', words, text);
        // Nothing scrolls to what begins before the start.
        else if (part.scrollLeft === 0 && box.left < edge.left - TOLERANCE) report('cut off', words, text);
        return;
      }
      if (isOutside && clips(style)) {
        const isMeant = style.textOverflow === 'ellipsis' && !words.closest(FIXED_WORDS);
        if (!isMeant) report('cut off', words, text);
        return;
      }
      if (isOutside && !isPlaced && isPainted(style) && part !== document.body) {
        report('runs out of its box', words, text);
        return;
      }
      if (style.position === 'fixed') break;
      isPlaced ||= style.position === 'absolute';
    }
    if (box.left < -TOLERANCE || box.right > innerWidth + TOLERANCE) report('out of the window', words, text);
  }

  /** What is left of it inside all that clips it. */
  function shownPart(words: Element, { left, right, top, bottom }: DOMRect) {
    const shown = { left, right, top, bottom };
    for (let part: Element | null = words; part; part = part.parentElement) {
      if (!clips(getComputedStyle(part))) continue;
      const edge = part.getBoundingClientRect();
      shown.left = Math.max(shown.left, edge.left);
      shown.right = Math.min(shown.right, edge.right);
    }
    return shown;
  }

  const lines: { words: Element; text: string; box: ReturnType<typeof shownPart> }[] = [];
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const node = walker.currentNode as globalThis.Text;
    const words = node.parentElement!;
    if (!node.data.trim() || !isShown(words)) continue;
    const range = document.createRange();
    range.selectNodeContents(node);
    const boxes = [...range.getClientRects()].filter(({ width, height }) => width > 1 && height > 1);
    for (const box of boxes) lines.push({ words, text: node.data, box: shownPart(words, box) });
    const widest = boxes.toSorted((a, b) => b.width - a.width)[0];
    if (!widest) continue;
    checkWidth(words, node.data, widest);
    const { fontSize, scale } = getComputedStyle(words);
    if (Number.parseFloat(fontSize) * (Number(scale) || 1) < SMALLEST_WORDS && !words.closest('nav, pre'))
      report('too small to read', words, node.data);
    // What is cut to one line is filled to its end.
    if (boxes.length < 2 || getComputedStyle(words).webkitLineClamp === '1') continue;
    // An address or a code may break anywhere, and so must a name that is longer than its place.
    for (const { index, 0: word } of node.data.matchAll(/(?<!\S)(?:\p{L}+|\d+ (?:k?g|m?l))(?![^\s,.;)])/giu)) {
      range.setStart(node, index);
      range.setEnd(node, index + word.length);
      const parts = [...range.getClientRects()];
      const isBroken = new Set(parts.map(({ top }) => Math.round(top))).size > 1;
      const width = parts.reduce((sum, part) => sum + part.width, 0);
      if (isBroken && width < widest.width) report('broken word', words, word);
    }
  }

  const isOnTop = ({ words, box }: (typeof lines)[number]) =>
    words.contains(document.elementFromPoint((box.left + box.right) / 2, (box.top + box.bottom) / 2));
  const readable = lines.filter(isOnTop);
  for (const [index, one] of readable.entries())
    for (const other of readable.slice(index + 1)) {
      if (one.words === other.words) continue;
      const across = Math.min(one.box.right, other.box.right) - Math.max(one.box.left, other.box.left);
      const down = Math.min(one.box.bottom, other.box.bottom) - Math.max(one.box.top, other.box.top);
      // Lines stand closer than their boxes are high.
      if (across > 3 && down > (one.box.bottom - one.box.top) * 0.4)
        report(`written over "${other.text.trim().slice(0, 30)}"`, one.words, one.text);
    }

  // The blue button is the next step, so there is one. A header's steps back, and then writes in the page's ink.
  const ink = getComputedStyle(document.body).color;
  const next = [...document.querySelectorAll('[data-next]:enabled')].filter(
    (button) => isShown(button) && getComputedStyle(button).color !== ink,
  );
  if (next.length > 1) report(`${next.length} next steps`, next[0]!, next.map((step) => step.textContent).join(', '));

  // Its words may end in an ellipsis, its ground may not.
  for (const badge of document.querySelectorAll('td [class*=badge]')) {
    const cell = badge.closest('td')!;
    const end = cell.getBoundingClientRect().right - Number.parseFloat(getComputedStyle(cell).paddingRight);
    if (isShown(badge) && badge.getBoundingClientRect().right > end + TOLERANCE) report('cut off', badge);
  }

  // A page that is a little too wide slides under the finger.
  for (const part of document.querySelectorAll('*')) {
    const beyond = part.scrollWidth - part.clientWidth;
    if (beyond < 2 || beyond > 40 || !scrolls(getComputedStyle(part)) || !isShown(part)) continue;
    if (!part.querySelector('h1')) continue;
    const right = part.getBoundingClientRect().left + part.clientWidth;
    // Also what can't be seen: it makes room for itself all the same.
    const widest = [...part.querySelectorAll('*')].filter((inner) => inner.getBoundingClientRect().right > right + 1);
    report(`makes the page slide by ${beyond} px`, widest.at(-1) ?? part);
  }

  const CONTROLS = 'button, a[href], input, select, textarea, [role=tab], [role=button]';
  for (const control of document.querySelectorAll(CONTROLS)) {
    const { width, height } = control.getBoundingClientRect();
    if (!isShown(control) || width < 4 || height < 4 || control.matches(':disabled, [aria-hidden=true]')) continue;
    const target = control.closest('label') ?? control;
    const cover = () => {
      const box = target.getBoundingClientRect();
      const hit = document.elementFromPoint(box.x + box.width / 2, box.y + box.height / 2);
      const isReached = !hit || target.contains(hit) || hit.contains(target) || hit.closest('label')?.contains(control);
      return isReached ? null : hit;
    };
    if (!cover()) continue;
    const places: [part: Element, left: number, top: number][] = [];
    for (let part = target.parentElement; part; part = part.parentElement)
      places.push([part, part.scrollLeft, part.scrollTop]);
    target.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
    const lid = cover();
    // The next picture shows the page as it was.
    for (const [part, left, top] of places) part.scrollTo({ left, top, behavior: 'instant' });
    // A notice leaves by itself.
    if (lid && !lid.closest('[role=status]'))
      report(`under "${lid.textContent.trim().slice(0, 30)}"`, control, control.ariaLabel ?? control.textContent);
  }
  return [...found];
}
