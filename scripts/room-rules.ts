// The rules of the house that Biome cannot say. The order of the folders under `src/` is in `biome.json`.
import { posix } from 'node:path';

/** The rooms of `src/services/`, from the ground up. Each may import only those before it. */
const SERVICE_ROOMS = [
  'cloud',
  'outbox',
  'auth',
  'inventory',
  'partners',
  'catalog',
  'warehouse',
  'customers',
  'sales',
  'sync',
  'navigation',
  'outlets',
  'printing',
  'till',
  'bayloft',
  'reports',
  'field',
  'merchant',
  'marketplace',
  'settings',
  'messaging',
  'updates',
  'support',
  'desktop',
];

const IMPORT = /\b(?:from|import)\s*\(?\s*['"`]([#.][^'"`\n]*)['"`]/g;

// Capitals only, as all SQL here is written: "Select a customer from the list" is a text for people.
const SQL = /\b(?:SELECT\s[^;]*?\sFROM|INSERT\s+(?:OR\s+\w+\s+)?INTO|UPDATE\s+\S+\s+SET|DELETE\s+FROM)\s/g;

// They follow the language and the zone of the device.
const DEVICE_FORMAT = /\.toLocale(?:Date|Time)?String\(|\bIntl\.DateTimeFormat\b/g;

const serviceRoomOf = (path: string) => /^src\/services\/([^/]+)/.exec(path)?.[1];

/** Holds a room's operations that nothing calls yet, so it must not load with the rest. */
const isOffered = (path: string) => /\/offered\.tsx?$/.test(path);

const resolve = (file: string, specifier: string) =>
  specifier.startsWith('#') ? `src/${specifier.slice(1)}` : posix.join(posix.dirname(file), specifier);

function importFault(file: string, target: string): string | null {
  if (target.startsWith('src/start/') && !/^src\/(start\/|main\.tsx)/.test(file)) {
    return 'Only main.tsx imports src/start/.';
  }
  if (isOffered(target) && !isOffered(file)) {
    return 'Nothing in use imports an offered file. Move what you need beside the rule it stands on.';
  }
  const [room, other] = [serviceRoomOf(file), serviceRoomOf(target)];
  if (!room || !other || SERVICE_ROOMS.indexOf(other) <= SERVICE_ROOMS.indexOf(room)) return null;
  return `${room} may not import ${other}, which stands above it. Move the code down, or use a hook or a signal.`;
}

/** What is wrong with one file under `src/`, each as "path:line message". */
export function findRoomFaults(file: string, source: string): string[] {
  if (/\.test\.tsx?$/.test(file)) return [];
  const at = (index: number, message: string) => `${file}:${source.slice(0, index).split('\n').length} ${message}`;
  const room = serviceRoomOf(file);
  if (room && !SERVICE_ROOMS.includes(room)) return [at(0, `Give ${room} its place in SERVICE_ROOMS.`)];

  const imports = [...source.matchAll(IMPORT)].flatMap(({ 1: specifier = '', index }) => {
    const fault = importFault(file, resolve(file, specifier));
    return fault ? at(index, fault) : [];
  });
  const statements = file.startsWith('src/features/') ? [...source.matchAll(SQL)] : [];
  const formats = file.startsWith('src/lib/') ? [] : [...source.matchAll(DEVICE_FORMAT)];
  return [
    ...imports,
    ...statements.map(({ index }) => at(index, 'A screen holds no SQL: put it in a service.')),
    ...formats.map(({ index }) => at(index, 'Dates are written by lib/calendar, numbers by lib/quantity.ts.')),
  ];
}
