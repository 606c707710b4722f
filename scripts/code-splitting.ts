// By itself the bundler makes some 800 small files, 300 of them for the register alone. On a weak line each costs a wait,
// and a till works offline only once it has them all. Here the first screens have one file for each set of them that
// shares it, so that none fetches another's code; the others have one a room, and one for what several rooms need. What
// a module imports is needed wherever it is, so these files never import in a circle, and style sheets keep their order.
import { globSync, readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { normalizePath, type Rolldown } from 'vite';

type InfoOf = (id: string) => Rolldown.ModuleInfo | null;

const idOf = (file: string) => normalizePath(resolve(file));

const FIRST_SCREENS = {
  'sign-in': [
    'src/ui/theme/base.css',
    'src/start/index.ts',
    'app/_layout.tsx',
    'app/auth/login.tsx',
    'src/features/support/reportable-error-modal.tsx',
  ],
  session: ['src/features/shell/routing/screen-files.ts', 'src/services/outlets/entry/way-in.ts'],
  sync: [
    'src/services/sync/engine/run-cycle.ts',
    'src/services/sync/events/handlers.ts',
    'src/services/sync/healers/integrity.ts',
  ],
  register: ['app/(tabs)/_layout.tsx', 'app/(tabs)/store.tsx'],
};

/** The folder under `src/features/` that its screen is in. */
const roomOf = (route: string): string => /#features\/([\w-]+)/.exec(readFileSync(route, 'utf8'))?.[1] ?? 'shell';

const AREAS: Partial<Record<string, string[]>> = {
  ...FIRST_SCREENS,
  'sign-up': ['app/(auth)/country.tsx', 'app/(auth)/phone.tsx', 'app/(auth)/otp.tsx'],
  ...Object.groupBy(globSync('app/**/*.tsx', { exclude: ['app/{auth,(auth)}/**', 'app/{_layout,index}.tsx'] }), roomOf),
};

const SCREENS = idOf('app');
/** What the first screens fetch once they stand, each piece by itself. */
const ON_DEMAND = 'on demand';

const KIT = idOf('src/ui/index.ts');
const TAKEN_FROM_KIT = /import\s*\{([^}]*)\}\s*from\s*["']#ui\/index\.ts["']/g;

/** The kit's index hands out every part; a module needs only those that it names. */
function importsOf(id: string, infoOf: InfoOf): string[] {
  const { importedIds = [], code } = infoOf(id) ?? {};
  if (!importedIds.includes(KIT)) return importedIds;
  const names = [...(code ?? '').matchAll(TAKEN_FROM_KIT)].flatMap(([, list = '']) =>
    list.split(',').map((name) => name.trim().split(' as ')[0] ?? ''),
  );
  const parts = infoOf(KIT)?.importedIds ?? [];
  const taken = parts.filter((part) => infoOf(part)?.exports.some((name) => names.includes(name)));
  return [...importedIds.filter((imported) => imported !== KIT), ...taken];
}

/** For each module the areas that need it. */
function readAreas(infoOf: InfoOf): Map<string, string[]> {
  const areas = new Map<string, string[]>();
  const addArea = (area: string, files: Iterable<string>) => {
    const reached = new Set(files);
    for (const id of reached) if (!infoOf(id)) throw new Error(`scripts/code-splitting.ts names ${id}, which is gone`);
    for (const id of reached) for (const imported of importsOf(id, infoOf)) reached.add(imported);
    for (const id of reached) areas.set(id, [...(areas.get(id) ?? []), area]);
  };
  for (const [area, files = []] of Object.entries(AREAS)) addArea(area, files.map(idOf));
  const first = [...areas].filter(([, needing]) => needing.some((area) => area in FIRST_SCREENS));
  const fetchedLater = first.flatMap(([id]) => infoOf(id)?.dynamicallyImportedIds ?? []);
  addArea(
    ON_DEMAND,
    fetchedLater.filter((id) => !id.startsWith(SCREENS)),
  );
  return areas;
}

let areas: Map<string, string[]> | undefined;

/** Null leaves a module to the bundler, which sees how little of a library is used. */
function fileFor(id: string, context: Rolldown.ChunkingContext): string | null {
  areas ??= readAreas((id) => context.getModuleInfo(id));
  const needing = areas.get(id) ?? [];
  if (id.includes('/node_modules/') || needing.length === 0) return null;
  if (needing.includes('sign-in')) return 'sign-in';
  const first = needing.filter((area) => area in FIRST_SCREENS);
  if (first.length > 0) return first.join('-');
  if (needing.includes(ON_DEMAND)) return null;
  return needing.length === 1 ? `room-${needing[0]}` : 'rooms';
}

export const codeSplitting = {
  includeDependenciesRecursively: false,
  groups: [{ name: fileFor, debugName: 'by need' }],
};
