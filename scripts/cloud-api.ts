// Writes the contract's file, docs/cloud-api.json. With --check it only tells whether the file is up to date.
import { readFileSync, writeFileSync } from 'node:fs';
import { openApi } from '../cloud/contract/open-api.ts';

const FILE = 'docs/cloud-api.json';
const inOneLine = (list: string): string => list.replace(/\s+/g, ' ').replace(/^\[ | \]$/g, (end) => end.trim());
const text = `${JSON.stringify(openApi(), null, 2).replace(/\[\s+"[^{}[\]]*?"\s+\]/g, inOneLine)}\n`;

if (!process.argv.includes('--check')) writeFileSync(FILE, text);
else if (readFileSync(FILE, 'utf8') !== text) {
  console.error(`${FILE} is not up to date: run \`npm run format\`.`);
  process.exitCode = 1;
}
