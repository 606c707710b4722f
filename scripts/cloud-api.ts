// Writes the contract's file, docs/cloud-api.json, and into its page what other tables say. With --check it only tells
// whether both are up to date.
import { readFileSync, writeFileSync } from 'node:fs';
import { openApi } from '../cloud/contract/open-api.ts';
import { SEES_COST } from '../src/lib/trade/money/costs.ts';
import { STAGE_ORDER } from '../src/lib/trade/orders/fulfillment-stage.ts';

/** Where it stands in the page, and what. */
const SAID_ELSEWHERE: [place: RegExp, text: string][] = [
  [/(?<=Stages only move forward: )[^.]*/, STAGE_ORDER.join(', ')],
  [/(?<=What goods cost is for those who hold )[^.]*/, SEES_COST],
];
const inOneLine = (list: string): string => list.replace(/\s+/g, ' ').replace(/^\[ | \]$/g, (end) => end.trim());
const text = `${JSON.stringify(openApi(), null, 2).replace(/\[\s+"[^{}[\]]*?"\s+\]/g, inOneLine)}\n`;

function keep(file: string, write: (stands: string) => string): void {
  const stands = readFileSync(file, 'utf8');
  const text = write(stands);
  if (text === stands) return;
  if (process.argv.includes('--check')) {
    console.error(`${file} is not up to date: run \`npm run format\`.`);
    process.exitCode = 1;
  } else writeFileSync(file, text);
}

keep('docs/cloud-api.json', () => text);
keep('docs/cloud-contract.md', (page) =>
  SAID_ELSEWHERE.reduce((page, [place, text]) => {
    if (!place.test(page)) throw new Error(`The contract's page has no such place any more: ${place}`);
    return page.replace(place, text);
  }, page),
);
