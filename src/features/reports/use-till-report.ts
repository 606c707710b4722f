// What every report of the open outlet does alike: check the right, read the device, tell of a failure, export.
import { type DependencyList, useEffect, useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { useRoute, useSafeBackHandler } from '#features/shell/navigation.tsx';
import {
  businessRangeOf,
  formatBusinessDates,
  type TillBusinessRange,
  tillBusinessRange,
} from '#lib/calendar/index.ts';
import { nowIso } from '#lib/time.ts';
import { TILL_REPORTS } from '#lib/trade/till-reports.ts';
import type { PermissionKey } from '#services/auth/permissions/role-table.ts';
import type { DaySums } from '#services/reports/commercial-book.ts';
import { readOutletBook } from '#services/reports/dashboard.ts';
import { countPendingSync } from '#services/reports/pending-sync.ts';
import { reportExportService } from '#services/reports/report-export.ts';
import { type PageHeaderExportMenu, showSuccessToast, showWarningToast, useAction, useThemeStore } from '#ui/index.ts';
import type { QuickDateId } from './frame/date-presets.ts';
import { useLinkedPeriod } from './frame/linked-period.ts';
import { reportAt } from './hub/hub-entries.ts';
import { REPORTS_HUB, useTillDatePreset, useTillReportDenial, useTillReportGate } from './use-till-report-gate.ts';

export interface TillReportScope {
  storeId: string;
  userId: string | null;
  preset: QuickDateId;
  range: TillBusinessRange;
  timezone: string;
}

/** The hub's card and its page ask for one right, and no two reports share a choice of columns. */
function identityOf(path: string, ownPermission?: PermissionKey) {
  const report = reportAt(path);
  if (report) return { name: report.replaceAll('_', '-'), permission: TILL_REPORTS[report].permission };
  if (!ownPermission) throw new Error(`No card of the hub leads to ${path}, which would tell who may see this report.`);
  return { name: path.slice(1), permission: ownPermission };
}

export interface TillReportSettings<Data> {
  /** Of one that is not in the hub. */
  permission?: PermissionKey;
  alsoAllowedBy?: readonly PermissionKey[];
  /** Leaves for the hub without the notice. */
  denyQuietly?: boolean;
  /** The period that it opens with. A report of how things stand now has none. */
  preset?: QuickDateId;
  load(scope: TillReportScope, db: LocalDb): Promise<Data>;
  /** Of one without a period that looks at past sales. */
  ofAllSales?: boolean;
  /**
   * Its big figure is a sum of the period's sales, which other pages give otherwise: the line that joins them shows. True
   * where it is read for that line, since what was loaded doesn't tell.
   */
  joinsSums?: true | ((data: Data) => DaySums);
  /** What else `load` depends on. */
  deps?: DependencyList;
  /** False while something that `load` needs is not known yet. */
  ready?: boolean;
  /** The toast of a failed load. */
  loadFailed?: string;
}

type ReportFile = { fileName: string; content: string };

type BuildFile = () => ReportFile | Promise<ReportFile>;

export interface TillReportExport {
  csv: BuildFile;
  /** Its content is a page, which the user saves from the print dialog. */
  pdf?: BuildFile;
  done: string;
  failed: string;
}

export function useTillReport<Data>(settings: TillReportSettings<Data>) {
  const { deps = [], ready = true, loadFailed } = settings;
  const { name, permission } = identityOf(useRoute().pathname, settings.permission);
  const gate = useTillReportGate(permission, settings.alsoAllowedBy);
  const { storeId, userId, canView } = gate;
  const onBack = useSafeBackHandler(REPORTS_HUB);
  const mode = useThemeStore((state) => state.mode);
  const timezone = useStoreTimezone(storeId);
  const [preset, setPreset] = useState(settings.preset ?? 'today');
  const [picked, setPicked] = useState<TillBusinessRange | null>(null);
  const linked = useLinkedPeriod();
  const [followed, setFollowed] = useState<typeof linked>(null);
  if (settings.preset && followed !== linked) {
    setFollowed(linked);
    if (linked) {
      setPreset(linked.preset);
      setPicked(linked.from && linked.to ? businessRangeOf([linked.from, linked.to]) : null);
    }
  }
  const [choices, setChoices] = useState(0);
  const presetRange = useTillDatePreset(timezone, preset, choices);
  const range = picked ?? presetRange;
  // Whoever counts the drawer at midnight goes on with the day that they began, and reads which one it is.
  const isDayOver = settings.preset && !picked && tillBusinessRange(preset, timezone).end !== range.end;

  // The hub says it in place of the notice.
  useTillReportDenial(gate, settings.denyQuietly ? { quietly: true, to: REPORTS_HUB } : {});

  const query = useLocalQuery(
    async (db) => {
      if (!storeId || !canView || !ready) return null;
      const scope = { storeId, userId, preset, range, timezone };
      const [data, pendingSyncCount] = await Promise.all([settings.load(scope, db), countPendingSync(storeId, db)]);
      const { joinsSums } = settings;
      const sums =
        joinsSums === true ? (await readOutletBook(scope, { totalsOnly: true }, db)).sums : joinsSums?.(data);
      return { ...scope, data, sums, pendingSyncCount, asOf: nowIso() };
    },
    [storeId, userId, canView, ready, preset, range.start, range.end, timezone, ...deps],
    { also: ['sync_queue'] },
  );
  const { error } = query;
  useEffect(() => {
    if (!error) return;
    console.warn(`[${name}] load failed`, error);
    if (loadFailed) showWarningToast(loadFailed);
  }, [error, name, loadFailed]);

  // The query keeps its last answer. That of another outlet or user never shows; that of another period only while
  // the next is on its way, or it would stand for good under the wrong name.
  const last = query.data;
  const isOurs = canView && ready && last?.storeId === storeId && last.userId === userId;
  const answer =
    isOurs &&
    (query.loading || (last.preset === preset && last.range.start === range.start && last.range.end === range.end))
      ? last
      : undefined;
  const loading = query.loading || gate.loading || !ready;

  const save = useAction(async (kind: 'csv' | 'pdf', build: BuildFile, { done, failed }: TillReportExport) => {
    if (!gate.canExport) return gate.denyExport();
    try {
      const { fileName, content } = await build();
      if (kind === 'pdf') return await reportExportService.exportPdf(fileName, content);
      await reportExportService.exportCsv(fileName, content);
      showSuccessToast(done);
    } catch (cause) {
      console.warn(`[${name}] export failed`, cause);
      showWarningToast(failed);
    }
  });

  function exportMenu(files: TillReportExport): PageHeaderExportMenu | undefined {
    if (!gate.canExport) return undefined;
    const items = (['csv', 'pdf'] as const).flatMap((key) => {
      const build = files[key];
      if (!build) return [];
      const onPress = () => void save.run(key, build, files);
      return { key, label: key === 'csv' ? 'Download CSV' : 'Download PDF', disabled: loading || !answer, onPress };
    });
    return { items, isLoading: save.busy };
  }

  return {
    data: answer?.data,
    error,
    /** Period and zone are those that `data` was read for. */
    preset: answer?.preset ?? preset,
    range: answer?.range ?? range,
    timezone: answer?.timezone ?? timezone,
    /** In place of the preset. */
    picked,
    setPicked,
    /** For a link to another report. */
    period: { preset, from: picked?.start ?? null, to: picked?.end ?? null },
    gate,
    money: gate.money,
    mode,
    exportMenu,
    /** To spread into `ReportFrame`. */
    frame: {
      columnPrefsId: name,
      onBack,
      loading,
      hasData: answer !== undefined || (!loading && !error),
      error,
      money: gate.money,
      sums: answer?.sums,
      onRetry: query.reload,
      timezone,
      asOf: answer?.asOf,
      pendingSyncCount: answer?.pendingSyncCount,
      salesFrom: settings.preset ? range.start : settings.ofAllSales ? null : undefined,
      ...(settings.preset && {
        dateRangeId: picked || isDayOver ? 'custom' : preset,
        defaultDateRangeId: settings.preset,
        notice:
          isDayOver &&
          `A new day has begun. These figures end on ${formatBusinessDates(range.end, range.end)}: choose the period again to go on.`,
        onDateRangeSelect: (id: QuickDateId) => {
          setChoices((count) => count + 1);
          setPicked(null);
          setPreset(id);
        },
      }),
    },
  };
}
