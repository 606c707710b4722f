// What people are told where Sales Rep work cannot run.
import { isB2BStoreTargetEnabled } from '#lib/trade/people/store-targets.ts';
import { firstText } from '#lib/values.ts';

export const SALES_REPS_OUTLET_UNAVAILABLE_TITLE = 'Sales Rep does not run here';
export const SALES_REPS_OUTLET_UNAVAILABLE_COPY =
  'Sales Rep does not run on this shop outlet. Switch to your trade store, or ask the store admin.';
const SALES_REPS_ADMIN_TRADE_OUTLET_COPY = 'Sales rep runs on a trade outlet, which platform or support can add.';
const FIELD_WORKSPACE_PERMISSION_DENIED_COPY =
  'Your role at this outlet does not include Field Operations. Ask the store admin.';

export interface FieldWorkspaceNotice {
  show: true;
  title?: string;
  copy: string;
}

type Text = string | null | undefined;

/**
 * Null means that the workspace may open. An outlet where Sales Reps cannot run is told first,
 * whatever the user's role, since a permission would not help there.
 */
export function resolveFieldWorkspaceNotice(outlet: {
  salesRepsUnavailable: boolean;
  canEnterFieldWorkspace: boolean;
  outletName?: Text;
}): FieldWorkspaceNotice | null {
  // Both refusals share this title; only the copy tells them apart.
  const notice = (copy: string) => ({ show: true, title: SALES_REPS_OUTLET_UNAVAILABLE_TITLE, copy }) as const;
  if (!outlet.salesRepsUnavailable)
    return outlet.canEnterFieldWorkspace ? null : notice(FIELD_WORKSPACE_PERMISSION_DENIED_COPY);
  const name = firstText(outlet.outletName);
  return notice(
    name ? `Sales Rep is not available at ${name}. Ask the store admin.` : SALES_REPS_OUTLET_UNAVAILABLE_COPY,
  );
}

/**
 * A member without a status counts as active. One active agent is enough.
 */
export const staffListHasActiveSalesRep = (members: readonly { role?: Text; status?: Text }[]): boolean =>
  members.some(({ role, status }) => role === 'agent' && (status ?? 'active') === 'active');

/**
 * Speaks up only when the two facts clash: an active rep at an outlet that is not B2B. The notice
 * has no title.
 */
export const resolveTeamAdminSalesRepNotice = (outlet: {
  isB2bOutlet: boolean;
  hasActiveSalesRep: boolean;
}): FieldWorkspaceNotice | null =>
  outlet.hasActiveSalesRep && !outlet.isB2bOutlet ? { show: true, copy: SALES_REPS_ADMIN_TRADE_OUTLET_COPY } : null;

interface Outlet {
  id?: Text;
  merchantId?: Text;
  role?: Text;
  target?: Parameters<typeof isB2BStoreTargetEnabled>[0];
  name?: Text;
}

/** The business's other trade outlets at which the user is a Sales Rep. */
export function otherTradeSalesRepStoreNames(stores: readonly Outlet[], current: Outlet): string[] {
  // Without both ids, neither "other" nor "same business" can be decided, so no store is named.
  const [here, merchantId] = [firstText(current.id), firstText(current.merchantId)];
  if (!here || !merchantId) return [];
  // Keyed by id, not name: a store listed twice appears once, while two stores of the same name
  // both stay. The order is that of the list.
  const names = new Map<string, string>();
  for (const store of stores) {
    const [id, name] = [firstText(store.id), firstText(store.name)];
    // A store without a name is passed over, as there would be nothing to show for it.
    if (!id || !name || id === here || names.has(id) || firstText(store.merchantId) !== merchantId) continue;
    if (store.role === 'agent' && isB2BStoreTargetEnabled(store.target)) names.set(id, name);
  }
  return [...names.values()];
}

export function salesRepShopOutletCopy(outletName: Text, tradeStoreNames: readonly Text[]): string {
  const lead = `${firstText(outletName) ?? 'This'} is a shop outlet.`;
  // An empty array vanishes in flatMap, so blank names are dropped before they are counted.
  const names = tradeStoreNames.flatMap((name) => firstText(name) ?? []);
  if (names.length === 0) return `${lead} Sales Rep only runs on a trade outlet. Switch store, or ask the store admin.`;
  // One store is named; from two on they are summed up, which keeps the sentence short.
  return `${lead} You are a Sales Rep at ${names.length === 1 ? names[0] : 'your trade stores'}. Switch store to continue.`;
}
