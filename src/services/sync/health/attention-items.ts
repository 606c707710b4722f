// The issues that the signed-in user can act on, the most pressing first.
import { counted } from '#lib/quantity.ts';
import { dotted } from '#lib/values.ts';
import type { Path } from '#platform/navigation.ts';
import type { SetupTask } from '#state/attention-store.ts';
import { countChanges, isForManagerAlone, type QueueCounts, syncQueueHeadline } from './queue-kind.ts';

export const ATTENTION_REVIEW_ROUTE = '/settings/attention';
export const ATTENTION_REVIEW_TITLE = 'Review';
export const ATTENTION_REVIEW_SUBTITLE = 'Issues you can act on with this job. Tap a row to open it.';

/**
 * The keys are also the allowed values of `AttentionItem.category`, so a new category starts here,
 * and its label becomes the heading of its groups.
 */
export const ATTENTION_CATEGORY_LABELS = {
  device: 'Device',
  sync: 'Sync',
  setup: 'Setup',
  orders: 'Orders',
  stock: 'Stock',
  inbox: 'Inbox',
};

/**
 * Everything the list depends on comes in as plain values. The builders read no store, so the same
 * input and gates give the same list.
 */
export interface AttentionInput {
  isOnline: boolean;
  isSyncing: boolean;
  deviceUpdate: boolean;
  deviceUpdateMessage: string | null;
  queue: QueueCounts;
  anomalyNeedsAttention: boolean;
  anomalyHasPendingErrors: boolean;
  /**
   * The `priority` of a task is no final rank: `setupItems` adds it to 70.
   */
  setupTasks: (SetupTask & { id: string; priority: number })[];
  newOrderCount: number;
  lowStockCount: number;
  outOfStockCount: number;
  unreadMessages: number;
  unreadNotifications: number;
}

/**
 * The `can…` gates allow items when true. `isFieldWorkspace` works the other way: it hides stock
 * alerts and unread messages but leaves orders and notifications alone.
 */
export type AttentionGates = Record<
  'canSeeSetupTasks' | 'canReadOrders' | 'canReadInventory' | 'canReadInbox' | 'isFieldWorkspace',
  boolean
>;

export interface AttentionItem {
  id: string;
  category: keyof typeof ATTENTION_CATEGORY_LABELS;
  title: string;
  description: string;
  count?: number;
  tone: 'warning' | 'danger' | 'primary';
  /**
   * A quick fix has no address, so whoever shows the item has to carry out the repair. The other
   * items just open a page.
   */
  action: { type: 'quick_fix' } | { type: 'href'; href: Path };
  /**
   * A higher number comes first. The numbers are compared across categories, so changing one can
   * move an item past those of another category and split or join groups.
   */
  priority: number;
}

export interface AttentionGroup {
  category: AttentionItem['category'];
  label: string;
  items: AttentionItem[];
}

/**
 * A condition that does not hold leaves `false` in the list, and `buildAttentionItems` drops it.
 * Counts are therefore compared with `> 0`, since a bare 0 would pass the filter, which removes
 * only `false`.
 */
type Candidates = (AttentionItem | false)[];

const opens = (href: Path) => ({ type: 'href', href }) as const;

/**
 * These stand above the sync items, whose highest priority is 90. An update message of blanks only
 * is trimmed to an empty text, and `||` then puts the standard sentence in its place.
 */
const deviceItems = (input: AttentionInput): Candidates => [
  input.queue.unknown === 'unreadable' && {
    id: 'device-storage',
    category: 'device',
    title: 'Repair this device',
    description: syncQueueHeadline('unreadable', input.queue),
    tone: 'danger',
    action: { type: 'quick_fix' },
    priority: 110,
  },
  input.deviceUpdate && {
    id: 'device-update',
    category: 'device',
    title: 'Reload this device',
    description: input.deviceUpdateMessage?.trim() || 'This app needs a refresh to keep syncing.',
    tone: 'warning',
    action: { type: 'quick_fix' },
    priority: 100,
  },
  !input.isOnline && {
    id: 'device-offline',
    category: 'device',
    title: "You're offline",
    description: 'Cash sales still work and will sync when you reconnect.',
    tone: 'danger',
    action: opens('/sync'),
    priority: 95,
  },
];

/**
 * The review and retry items can stand side by side. The waiting and anomaly items appear only
 * when nothing has failed, so they don't compete with a more exact message.
 */
function syncItems({ queue, anomalyNeedsAttention, anomalyHasPendingErrors }: AttentionInput): Candidates {
  const waiting = queue.pending + queue.processing;
  // `failed` includes the changes that need review, so they are taken off here: 3 failed with 1
  // for review gives 2 retrying. The headline gets the same reduced number, which keeps the text
  // and the count in step.
  const retrying = queue.failed - queue.needsReview;
  const nothingFailed = queue.failed === 0 && queue.needsReview === 0;
  const usual = { category: 'sync', tone: 'warning', action: opens('/sync') } as const;
  // An anomaly with pending errors is left out when the queue is for a manager alone, because this
  // user could do nothing about it. An anomaly without such errors still shows.
  return [
    queue.needsReview > 0 && {
      id: 'sync-review',
      category: 'sync',
      title: 'Changes need your choice',
      description: syncQueueHeadline('review', queue),
      count: queue.needsReview,
      tone: 'danger',
      action: opens('/settings/sync-review'),
      priority: 90,
    },
    retrying > 0 && {
      ...usual,
      id: 'sync-retry',
      title: 'Uploads still retrying',
      description: syncQueueHeadline('retry', { ...queue, failed: retrying }),
      count: retrying,
      priority: 80,
    },
    waiting > 0 &&
      nothingFailed && {
        ...usual,
        id: 'sync-pending',
        title: 'Waiting to upload',
        description: countChanges(waiting, 'is waiting to upload', 'are waiting to upload'),
        count: waiting,
        priority: 55,
      },
    anomalyNeedsAttention &&
      nothingFailed &&
      !(anomalyHasPendingErrors && isForManagerAlone(queue)) && {
        ...usual,
        id: 'sync-anomaly',
        title: anomalyHasPendingErrors ? 'Uploads need attention' : 'Location stock is catching up',
        description: 'Open Sync for details.',
        priority: 70,
      },
  ];
}

/**
 * A task with priority 5 gets 75, above the anomaly at 70 and below retries at 80. The prefix
 * keeps task ids apart from the fixed ids of other items.
 */
const setupItems = ({ setupTasks }: AttentionInput): Candidates =>
  setupTasks.map(({ id, label, description, count, route, priority }) => ({
    id: `setup-${id}`,
    category: 'setup',
    title: label,
    description,
    count,
    tone: 'primary',
    action: opens(route),
    priority: 70 + priority,
  }));

/**
 * Each item needs both its gate and a count above zero. For stock, 2 empty and 1 low give a count
 * of 3 and the text '2 empty · 1 low'; a part that is zero is left out of the text.
 */
function outletItems(input: AttentionInput, gates: AttentionGates): Candidates {
  const {
    newOrderCount: orders,
    lowStockCount: low,
    outOfStockCount: empty,
    unreadMessages,
    unreadNotifications,
  } = input;
  return [
    gates.canReadOrders &&
      orders > 0 && {
        id: 'orders-new',
        category: 'orders',
        title: 'New orders',
        description: `${counted(orders, 'order')} ${orders === 1 ? 'is' : 'are'} waiting in the fulfilment queue`,
        count: orders,
        tone: 'warning',
        action: opens('/(tabs)/orders'),
        priority: 60,
      },
    gates.canReadInventory &&
      !gates.isFieldWorkspace &&
      low + empty > 0 && {
        id: 'stock-alerts',
        category: 'stock',
        title: 'Stock alerts',
        description: dotted(empty > 0 && `${empty} empty`, low > 0 && `${low} low`),
        count: low + empty,
        tone: 'danger',
        action: opens('/bayloft/low-stock'),
        priority: 50,
      },
    gates.canReadInbox &&
      !gates.isFieldWorkspace &&
      unreadMessages > 0 && {
        id: 'inbox-messages',
        category: 'inbox',
        title: 'Unread messages',
        description: counted(unreadMessages, 'unread message'),
        count: unreadMessages,
        tone: 'warning',
        action: opens('/(tabs)/messages'),
        priority: 40,
      },
    gates.canReadInbox &&
      unreadNotifications > 0 && {
        id: 'inbox-notifications',
        category: 'inbox',
        title: 'Notifications',
        description: counted(unreadNotifications, 'unread notification'),
        count: unreadNotifications,
        tone: 'warning',
        action: opens('/(tabs)/notifications'),
        priority: 30,
      },
  ];
}

/**
 * Items of equal priority keep the order in which they are built here: device, sync, setup, then
 * outlet. `filter` has to come before `sort`, which reads `priority` from each entry, and it makes
 * a new array that can be sorted in place.
 */
export const buildAttentionItems = (input: AttentionInput, gates: AttentionGates): AttentionItem[] =>
  [
    ...deviceItems(input),
    ...syncItems(input),
    ...(gates.canSeeSetupTasks ? setupItems(input) : []),
    ...outletItems(input, gates),
  ]
    .filter((item) => item !== false)
    .sort((a, b) => b.priority - a.priority);

/** Neighbours of one category share a group, so a category may come twice. */
export function groupAttentionItems(items: AttentionItem[]): AttentionGroup[] {
  const groups: AttentionGroup[] = [];
  // Expects the list already sorted by priority. Gathering a whole category in one group would
  // pull less pressing items ahead of others.
  for (const item of items) {
    const last = groups.at(-1);
    // Only the latest group is compared: setup 75, sync 70, setup 70 gives three groups. The push
    // changes an array made in this function, so the caller's list stays as it was.
    if (last?.category === item.category) last.items.push(item);
    else groups.push({ category: item.category, label: ATTENTION_CATEGORY_LABELS[item.category], items: [item] });
  }
  return groups;
}
