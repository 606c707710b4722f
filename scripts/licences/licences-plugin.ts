import { globSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import type { Plugin } from 'vite';

export const LICENCES_FILE = 'licences.txt';

const TEXT_FILE = /^(licen[cs]e|copying|notice)/i;

/** What a package has in it without saying so in a file of its own: whose it is, and the licence beside this file. */
const UNSAID: Record<string, [owner: string, file: string]> = {
  '@sqlite.org/sqlite-wasm': ['SQLite is in the public domain. Its wrapper for browsers is under:', 'apache-2.0.txt'],
  'zxing-wasm': ['ZXing-C++, which is in this package, is under:', 'apache-2.0.txt'],
  'lazy-val': ['MIT License\n\nCopyright (c) Vladimir Krivosheev', 'mit.txt'],
};

/** The sources hold a few letters that were cut out of these packages' fonts. */
const CUT_FROM: Record<string, string> = {
  'plain-latin.woff2': '@fontsource-variable/plus-jakarta-sans',
  'cedi-and-naira.woff2': '@fontsource-variable/plus-jakarta-sans',
  'ghana-letters.woff2': '@fontsource-variable/inter',
};

const manifestOf = (folder: string): { name: string; version: string } =>
  JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));

/** Greedy, as packages have others inside. */
const PACKAGE_FOLDER = /^[^\0]*node_modules\/(@[^/]+\/)?[^/]+/;

function textOf(folder: string): string {
  const { name } = manifestOf(folder);
  const files = readdirSync(folder).filter((file) => TEXT_FILE.test(file));
  const texts = files.map((file) => readFileSync(join(folder, file), 'utf8').trim());
  const [owner, file] = UNSAID[name] ?? [];
  if (file) texts.push(`${owner}\n\n${readFileSync(join('scripts/licences', file), 'utf8').trim()}`);
  if (texts.length === 0) throw new Error(`${name} ships without a licence text: give it one in licences-plugin.ts`);
  return texts.join('\n\n');
}

function packagesOfCutFonts(): string[] {
  return globSync('{app,src,public}/**/*.{woff,woff2,ttf,otf}').map((font) => {
    const name = CUT_FROM[basename(font)];
    if (!name) throw new Error(`${font} ships without a licence text: say in licences-plugin.ts where it is from`);
    return name;
  });
}

/** Workers and the pages beside the app are built by themselves, but ship together. */
const taken = new Set<string>();

/** For what another plugin takes in, unseen by the bundler. */
export const takeIn = (packageName: string): void => void taken.add(resolve('node_modules', packageName));

/** Each licence once, under the names of all that have it. */
function writeLicences(dir: string): void {
  const parts = [...Map.groupBy([...taken].sort(), textOf)].map(([text, folders]) => {
    const names = folders.map(manifestOf).map(({ name, version }) => `${name} ${version}`);
    return `${[...new Set(names)].join('\n')}\n\n${text}\n`;
  });
  const start = 'Tavo POS has these works of others in it, each under its own licence.\n';
  writeFileSync(join(dir, LICENCES_FILE), [start, ...parts].join(`\n${'='.repeat(80)}\n\n`));
}

/** Writes down the licences of all that a build took in. A package without a text fails the build. */
export function licencesPlugin(): Plugin {
  return {
    name: 'licences',
    apply: 'build',
    buildStart: () => packagesOfCutFonts().forEach(takeIn),
    generateBundle(_options, bundle) {
      for (const output of Object.values(bundle)) {
        const sources = output.type === 'chunk' ? output.moduleIds : output.originalFileNames;
        for (const source of sources) {
          const [folder] = source.replaceAll('\\', '/').match(PACKAGE_FOLDER) ?? [];
          if (folder) taken.add(resolve(folder));
        }
      }
    },
    writeBundle: ({ dir = 'dist' }) => writeLicences(dir),
  };
}
