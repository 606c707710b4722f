// Writes the contract's file, docs/cloud-api.json, and the stages of an order into its page. With --check it only tells
// whether both are up to date.
import { readFileSync, writeFileSync } from 'node:fs';
import { openApi } from '../cloud/contract/open-api.ts';
import { STAGE_ORDER } from '../src/lib/trade/orders/fulfillment-stage.ts';

const STAGES = /(?<=Stages only move forward: )[^.]*/;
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
keep('docs/cloud-contract.md', (page) => {
  if (!STAGES.test(page)) throw new Error(`The contract's page has no place for the stages any more: ${STAGES}`);
  return page.replace(STAGES, STAGE_ORDER.join(', '));
});
