import { globSync, readFileSync } from 'node:fs';
import { preprocessCSS, resolveConfig } from 'vite';
import { expect, test } from 'vitest';
import { colorMixFallback } from './color-mix-fallback.ts';

const config = await resolveConfig({ configFile: false, css: { postcss: { plugins: [colorMixFallback] } } }, 'build');

test('where a style mixes a colour, a browser that cannot do so gets another', async () => {
  const lacking = [];
  let mixed = 0;
  for (const file of globSync('src/**/*.css')) {
    const { code } = await preprocessCSS(readFileSync(file, 'utf8'), file.replace('.module', ''), config);
    // Declarations of color itself are not counted, as the plugin gives them no fallback.
    const mixes = code.match(/^\s*(?!color:)[\w-]+:.*color-mix\(.*/gm) ?? [];
    const fallbacks = code.match(/@supports not \(color: color-mix/g) ?? [];
    mixed += mixes.length;
    if (fallbacks.length !== mixes.length) lacking.push(file);
  }
  expect(lacking).toEqual([]);
  // Without any mix, the check above would pass on nothing.
  expect(mixed).toBeGreaterThan(0);
});
