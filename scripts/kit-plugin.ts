import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import * as ionicons from 'ionicons/icons';
import type { Plugin } from 'vite';
import { takeIn } from './licences/licences-plugin.ts';

const DRAWINGS: Record<string, string> = ionicons;
const QUOTED_NAME = /(?<=['"`])[a-z][a-z\d-]*(?=['"`])/g;
const KIT_SCRIPT = /\/src\/ui\/.*\.tsx?$/;
/** What the sign-in draws at once. */
const BEFORE_SIGN_IN =
  /^src\/(ui\/(controls\/(icon-button|theme-toggle)|fields\/(field|keypad|passcode|phone-field)|overlays\/)|features\/auth\/(frame|sign-in)\/)/;

/** Names of icons, which there are keys, roles and events. */
const OTHER_WORDS = new Set(['alert', 'backspace', 'card', 'resize', 'text']);

/** Sorted by whether the sign-in needs them. */
function iconsNamedInSources(root: string) {
  const files = globSync('{app,src}/**/*.{ts,tsx}', { cwd: root, exclude: ['**/*.test.*', 'src/ui/gallery/**'] });
  const namesIn = (some: string[]) => {
    const words = some.flatMap((file) => readFileSync(join(root, file), 'utf8').match(QUOTED_NAME) ?? []);
    const names = words.map((word) => word.replace(/-(.)/g, (_, letter) => letter.toUpperCase()));
    return new Set(names.filter((name) => name in DRAWINGS));
  };
  const first = namesIn(files.filter((file) => BEFORE_SIGN_IN.test(file.replaceAll('\\', '/')))).difference(
    OTHER_WORDS,
  );
  return { first, later: namesIn(files).difference(first) };
}

const drawingsOf = (names: Set<string>) =>
  [...names].map((name) => `export const ${name} = ${JSON.stringify(DRAWINGS[name])};`);

/** Ships only as much of the kit as is used: the icons that the sources name, and the parts that a chunk imports. */
export function kitPlugin(): Plugin {
  let root = '';
  return {
    name: 'kit',
    apply: 'build',
    configResolved(config) {
      root = config.root;
    },
    transform: {
      filter: { id: KIT_SCRIPT },
      handler(_code, id) {
        const drawings = id.match(/\/(later-)?icon-drawings\.ts$/);
        if (!drawings) return { moduleSideEffects: false };
        takeIn('ionicons');
        const { first, later } = iconsNamedInSources(root);
        return { code: drawingsOf(drawings[1] ? later : first).join('\n'), map: null, moduleSideEffects: false };
      },
    },
  };
}
