// By itself the bundler makes some 800 small files, 300 of them for the register alone. On a weak line each costs a wait,
// and a till works offline only once it has them all. Here each step to the first sale has one file, with what no earlier
// one has brought; the other screens have one a room, and one for what several rooms need. What a module imports is
// needed wherever it is, so these files never import in a circle, and style sheets keep their order.
import { globSync, readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { normalizePath, type Rolldown } from 'vite';

type InfoOf = (id: string) => Rolldown.ModuleInfo | null;

const idOf = (file: string) => normalizePath(resolve(file));

/** In the order in which a new till fetches them. */
const FIRST_SCREENS = {
  'sign-in': [
    'src/ui/theme/base.css',
    'src/start/index.ts',
    'app/_layout.tsx',
    'app/auth/login.tsx',
    // The page's own script needs it too, and would wait for the first file below that does.
    'node_modules/react-dom/index.js',
  ],
  // Right behind the first picture.
  questions: [
    'src/ui/overlays/question.tsx',
    'src/ui/overlays/confirm-modal.tsx',
    'src/features/support/reportable-error-modal.tsx',
  ],
  // Once somebody signs in, or where a page opens locked.
  lock: ['src/features/auth/lock/session-lock-overlay.tsx'],
  database: ['src/db/opening.ts'],
  session: [
    'src/features/auth/sign-in/attempts.ts',
    'src/platform/tabs/single-instance.ts',
    'src/services/outlets/entry/way-in.ts',
    'src/services/sync/download/convergence.ts',
    'src/services/settings/network-usage.ts',
    'src/features/shell/outlet-launch-overlay.tsx',
    'src/features/support/quick-fix-assistant.tsx',
    'src/features/auth/passcode/change-passcode-modal.tsx',
    'src/features/outlets/workspace-watchers.ts',
  ],
  register: ['src/features/shell/routing/screen-files.ts', 'app/(tabs)/_layout.tsx', 'app/(tabs)/store.tsx'],
  // Beside the first goods, as a new till may lose its line at any moment.
  selling: [
    'app/cart.tsx',
    'app/checkout.tsx',
    'src/features/customers/sale-customer-picker.tsx',
    'src/features/till/cart/quantity-sheet.tsx',
    'src/features/till/checkout/steps/cheque-step.tsx',
    'src/features/till/register/paused-sales-sheet.tsx',
    'src/features/till/register/sell-unit-sheet.tsx',
    'src/services/catalog/partner-pricing.ts',
  ],
  // Once somebody can sell: the first sale doesn't wait for it, and the line may go down right after that.
  'at-work': [
    'src/features/auth/permission-denied-modal.tsx',
    'src/features/field/oversight/open-visit-banner.tsx',
    'src/features/messaging/messaging-watchers.ts',
    'src/features/printing/setup/prompt-host.tsx',
    'src/features/printing/setup/wizard.tsx',
    'src/features/sales/fiscal/evat-receipt-block.tsx',
    'src/features/shared/multi-instance-warning.tsx',
    'src/features/shared/web-camera-capture.tsx',
    'src/features/shell/chrome/menu-counts.tsx',
    'src/features/shell/profile-modal.tsx',
    'src/features/shell/status/sync-anomaly-banner.tsx',
    'src/features/sync/sync-provider.tsx',
    'src/features/till/checkout/receipt/sale-menu.tsx',
    'src/features/till/checkout/steps/gateway-steps.tsx',
    'src/features/till/pricing/agreed-price-flow.tsx',
    'src/features/till/shortcuts/force-sync-shortcut.ts',
    'src/features/till/shortcuts/keys-sheet.tsx',
    'src/features/updates/update-overlays.tsx',
    'src/services/navigation/member-status.ts',
    'src/services/printing/auto-connect.ts',
    'src/services/printing/html/dialog.ts',
    'src/services/printing/printer-service.ts',
    'src/services/printing/receipt/formatter.ts',
    'src/services/printing/sale-receipt.ts',
    'src/services/printing/slip-pdf.ts',
    'src/services/sync/engine/run-cycle.ts',
    'src/services/sync/events/handlers.ts',
    'src/services/sync/healers/integrity.ts',
    'src/services/sync/socket/socket-service.ts',
  ],
};

/** The folder under `src/features/` that its screen is in. */
const roomOf = (route: string): string =>
  `room-${/#features\/([\w-]+)/.exec(readFileSync(route, 'utf8'))?.[1] ?? 'shell'}`;

const AREAS: Partial<Record<string, string[]>> = {
  ...FIRST_SCREENS,
  'sign-up': ['app/(auth)/country.tsx', 'app/(auth)/phone.tsx', 'app/(auth)/otp.tsx'],
  ...Object.groupBy(globSync('app/**/*.tsx', { exclude: ['app/{auth,(auth)}/**', 'app/{_layout,index}.tsx'] }), roomOf),
};

const SCREENS = idOf('app');
/** What it shares with the first screens stands in files of its own, in which nothing may need a window. */
const DOWNLOAD_WORKER = 'download-worker';
/** In a file of their own they run before those that the worker shares. */
const STAND_INS = idOf('public/stand-ins.js');
/** What the first screens fetch once they stand, each piece by itself. */
const ON_DEMAND = 'on demand';

/** Each of these hands out every part of its library; a module needs only those that it names. */
const INDEXES = ['/src/ui/index.ts', '/floating-ui-react/index.mjs'];
const TAKEN_FROM_INDEX = /import\s*\{([^}]*)\}\s*from\s*["'](?:#ui|[^"']*\/floating-ui-react)\/index\.m?[jt]s["']/g;
/** Others hand them out as `Dialog.Title`, which is listed as `DialogTitle as Title`. */
const PARTS = '/index.parts.mjs';
const TAKEN_AS_PART = /\b[A-Z]\w*\.([A-Z]\w*)/g;

function importsOf(id: string, infoOf: InfoOf): string[] {
  const { importedIds = [], code } = infoOf(id) ?? {};
  const listIn = (index: string) => infoOf(index)?.importedIds.find((imported) => imported.endsWith(PARTS));
  const indexes = importedIds.filter((imported) => INDEXES.some((index) => imported.endsWith(index)));
  const lists = importedIds.flatMap((imported) => listIn(imported) ?? []);
  if (indexes.length + lists.length === 0) return importedIds;
  const names = [...(code ?? '').matchAll(TAKEN_FROM_INDEX)].flatMap(([, list = '']) =>
    list.split(',').map((name) => name.trim().split(' as ')[0] ?? ''),
  );
  for (const [, part] of (code ?? '').matchAll(TAKEN_AS_PART)) {
    for (const list of lists) names.push(infoOf(list)?.code?.match(`(\\w+) as ${part}\\b`)?.[1] ?? part ?? '');
  }
  const parts = [...indexes, ...lists].flatMap((index) => infoOf(index)?.importedIds ?? []);
  const taken = parts.filter((part) => infoOf(part)?.exports.some((name) => names.includes(name)));
  return [...importedIds.filter((imported) => !indexes.includes(imported) && !listIn(imported)), ...taken];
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
  addArea(DOWNLOAD_WORKER, [idOf('src/services/sync/download/worker/importer-worker.ts')]);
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
  if (id === STAND_INS) return 'stand-ins';
  if (needing.length === 0 || `${needing}` === DOWNLOAD_WORKER) return null;
  const first = Object.keys(FIRST_SCREENS).find((area) => needing.includes(area));
  // The lock must not wait for all that a session needs.
  const isEarly = first === 'sign-in' || first === 'lock';
  if (needing.includes(DOWNLOAD_WORKER)) return isEarly ? 'sign-in-data' : 'session-data';
  if (first) return first;
  if (needing.includes(ON_DEMAND)) return null;
  return needing.length === 1 ? (needing[0] ?? null) : 'rooms';
}

export const codeSplitting = {
  includeDependenciesRecursively: false,
  groups: [{ name: fileFor, debugName: 'by need' }],
};
