import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import * as ionicons from 'ionicons/icons';
import type { Plugin } from 'vite';

const QUOTED_NAME = /(?<=['"`])[a-z][a-z\d-]*(?=['"`])/g;
const KIT_SCRIPT = /\/src\/ui\/.*\.tsx?$/;

function iconsNamedInSources(root: string): string[] {
  const files = globSync('{app,src}/**/*.{ts,tsx}', { cwd: root, exclude: ['**/*.test.*', 'src/ui/gallery/**'] });
  const words = files.flatMap((file) => readFileSync(join(root, file), 'utf8').match(QUOTED_NAME) ?? []);
  const names = words.map((word) => word.replace(/-(.)/g, (_, letter) => letter.toUpperCase()));
  return [...new Set(names)].filter((name) => name in ionicons);
}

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
        if (!id.endsWith('/icon-drawings.ts')) return { moduleSideEffects: false };
        return { code: `export { ${iconsNamedInSources(root).join(', ')} } from 'ionicons/icons';`, map: null };
      },
    },
  };
}
