/*
 * Reads the variables out of `tokens.css` as text and compares them, preset by preset, with the
 * densities computed in code. A number changed on one side alone fails here.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { TEXT_SIZE_PRESETS } from '#lib/text-size.ts';
import { resolveUiDensity } from './text-size.ts';

const TOKENS = readFileSync('src/ui/theme/tokens.css', 'utf8');
const STANDARD = ':root,\n[data-text-size]';

/**
 * The selector must stand in the file exactly as given, line break included. If it is not found,
 * the result is empty.
 */
function variablesOf(selector: string): Record<string, string> {
  const [, block = ''] = TOKENS.split(`${selector} {\n`);
  const lines = block.slice(0, block.indexOf('}')).matchAll(/--([\w-]+): (.*);/g);
  return Object.fromEntries([...lines].map(([, name, value]) => [name, value]));
}

test.each(TEXT_SIZE_PRESETS)('layouts worked out in code and style sheets agree on $label text', ({ id }) => {
  // The preset's own block comes second and wins, as in the cascade; what it leaves out keeps the
  // standard value.
  const styles = { ...variablesOf(STANDARD), ...variablesOf(`[data-text-size="${id}"]`) };
  const density = resolveUiDensity(id);
  const { xs, sm, md, lg } = density.space;
  expect(styles).toMatchObject({
    'space-xs': `${xs}px`,
    'space-sm': `${sm}px`,
    'space-md': `${md}px`,
    'space-lg': `${lg}px`,
    'control-min-height': `${density.controlMinHeight}px`,
    'title-lines': `${density.listTitleNumberOfLines}`,
    'meta-lines': `${density.metaNumberOfLines}`,
    'stat-columns': `${density.statColumns}`,
  });
  expect(styles['helper-display'] === 'initial').toBe(density.showSecondaryHelpers);
  expect(styles['primary-action-width'] === 'auto').toBe(!density.fullWidthPrimaryActions);
});
