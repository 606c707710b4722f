// Writes the addresses that exist as a type, for `Href`. The file is not committed: `npm run setup` writes it, and each check anew.
import { globSync, mkdirSync, writeFileSync } from 'node:fs';
import { barePath } from '#platform/navigation.ts';

/** With its group and without: "/(tabs)/orders" and "/orders". */
function addressesOf(file: string): string[] {
  const path = `/${file}`.replace(/\/index$/, '') || '/';
  return /\/(_layout|\+not-found)$/.test(path) ? [] : [path, barePath(path)];
}

const files = globSync('**/*.tsx', { cwd: 'app' }).map((file) => file.replaceAll('\\', '/').replace(/\.tsx$/, ''));
const addresses = new Set(files.flatMap(addressesOf).sort());
const members = [...addresses].map((address) => `  ${JSON.stringify(address)}: true;\n`).join('');

mkdirSync('.cache', { recursive: true });
writeFileSync('.cache/routes.d.ts', `// Written by scripts/route-types.ts.\ninterface AppRoutes {\n${members}}\n`);
