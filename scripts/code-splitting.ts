// By itself the bundler makes some 300 small files for the register alone, and on a weak line each costs a wait. What
// the first screens need travels together here: one file for each set of areas that share it, so that none of them
// fetches another's code. What a module imports is needed wherever it is, so these files never import in a circle.
import { globSync } from 'node:fs';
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

const AREAS: Record<string, string[]> = {
  ...FIRST_SCREENS,
  'sign-up': ['app/(auth)/country.tsx', 'app/(auth)/phone.tsx', 'app/(auth)/otp.tsx'],
  till: globSync('app/**/*.tsx', { exclude: ['app/{auth,(auth),merchant}/**', 'app/{_layout,index}.tsx'] }),
  office: globSync('app/merchant/**/*.tsx'),
};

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
  for (const [area, files] of Object.entries(AREAS)) {
    const reached = new Set(files.map(idOf));
    for (const id of reached) if (!infoOf(id)) throw new Error(`scripts/code-splitting.ts names ${id}, which is gone`);
    for (const id of reached) for (const imported of importsOf(id, infoOf)) reached.add(imported);
    for (const id of reached) areas.set(id, [...(areas.get(id) ?? []), area]);
  }
  return areas;
}

let areas: Map<string, string[]> | undefined;

/** Screens' style sheets must keep their order, so only what has none is moved. */
const HAS_NO_STYLES = /\/src\/(services|stores|db|platform|lib)\//;

/** Null leaves a module to the bundler, which sees how little of a library is used. */
function fileFor(id: string, context: Rolldown.ChunkingContext): string | null {
  areas ??= readAreas((id) => context.getModuleInfo(id));
  const needing = areas.get(id) ?? [];
  if (id.includes('/node_modules/')) return null;
  if (needing.includes('sign-in')) return 'sign-in';
  return HAS_NO_STYLES.test(id) && needing.some((area) => area in FIRST_SCREENS) ? needing.join('-') : null;
}

export const codeSplitting = {
  includeDependenciesRecursively: false,
  groups: [{ name: fileFor, debugName: 'first screens' }],
};
