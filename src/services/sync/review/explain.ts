// A change that waits for a choice, in words for a shop owner: what it is, what happened, what can be done.
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { asRecord, firstText, omit } from '#lib/values.ts';
import {
  CUSTOMER_MERGED_REVIEW_COPY,
  isCustomerMergedReview,
  isCustomerRemovalPayload,
} from '#services/customers/upload-payloads.ts';
import { NEEDS_ITS_AUTHOR } from '#services/outbox/frozen-work.ts';
import { isPartOfSale, isWholeSale } from '#services/outbox/whole-changes.ts';
import { allInDeviceWords, inDeviceWords } from '../health/device-words.ts';
import {
  explainStoppedUpload,
  LEAVE_IT_HERE,
  SEND_AGAIN,
  type StoppedUploadAction,
  TECHNICAL,
} from '../health/stopped-uploads.ts';
import { compareCustomer } from './customer-comparison.ts';
import { isPaidTwice } from './paid-twice.ts';
import { isVoid } from './refused-void.ts';
import type { NeedsReviewItem } from './review-list.ts';
import {
  compareDocuments,
  compareEdit,
  compareGoods,
  comparePayments,
  type Difference,
  isDone,
  isUndoneHere,
  nameOf,
  nameOrNull,
  type Side,
  sentencesOf,
  sidesOf,
} from './sides.ts';

export const SYNC_REVIEW_INTRO =
  'Sometimes the same thing is changed on two phones. We fix most of those for you. These ones need you to choose.';

/**
 * Builds on the actions of stopped uploads, so that both sorts can stand in one list of choices.
 */
export interface SyncReviewChoice extends Omit<StoppedUploadAction, 'id'> {
  id: StoppedUploadAction['id'] | 'keep_device' | 'keep_server' | 'send_in_own_name';
  /** What the one field in dispute will be after this choice. */
  value?: string | null;
  /** This device goes back to what is online. */
  isUndo?: boolean;
}

export interface SyncReviewExplanation {
  /**
   * The kind is more than a label: choicesOf and choicesWithoutSavedVersion pick the buttons by
   * it.
   */
  kind:
    | 'generic'
    | 'conflict'
    | 'return_refused'
    | 'permission'
    | 'visit'
    | 'merged'
    | 'technical'
    | 'refused'
    | 'paid_twice'
    | 'code_taken';
  title: string;
  subtitle: string | null;
  whatHappened: string;
  details: string | null;
  choices: SyncReviewChoice[];
}

type Story = Pick<SyncReviewExplanation, 'kind' | 'whatHappened'>;

/**
 * These words are also logic: nounOf compares the label with “Sale”, so renaming that one would
 * turn every refused sale into a “change”.
 */
const LABELS: Partial<Record<string, string>> = {
  products: 'Product',
  inventory: 'Stock',
  inventory_adjustments: 'Stock',
  customers: 'Customer',
  transactions: 'Sale',
  orders: 'Order',
  agent_visits: 'Shop visit',
  agent_visit_activities: 'Visit note',
};

export const entityTypeLabel = (entityType: string): string => LABELS[entityType] ?? 'Change';

const STOCK_TYPES = ['inventory', 'inventory_adjustments'];
/**
 * These are compared as goods, and whatever is not listed as a document.
 */
const GOODS = ['products', ...STOCK_TYPES];
/**
 * The captured word tells which code is taken. “Barcode 123 already exists” captures “Barcode”.
 */
const CODE_TAKEN = /\b(sku|barcode)\b.*\balready\b/i;
const RETURN_REFUSED = /already returned|over_return|return was rejected/i;
const PERMISSION_REFUSED = /permission denied|not allowed to|cannot hard-delete|recommend delete/i;
/**
 * Tested against the sentence that storyOf wrote, not against the cloud's error. Whoever rewords a
 * story there has to check it here, or a comparison may take the place of a refusal.
 */
const OUTRANKS_COMPARISON =
  /already saved|do(es)? not have permission|cannot delete customers|did not save online|already returned/i;

/**
 * The subject lands in the middle of a sentence, so it is passed as “this product”, not “This
 * product”. The word “phone” is adapted to the device by explainSyncReviewItem at the end.
 */
export const keepDevice = (subject: string): SyncReviewChoice => ({
  id: 'keep_device',
  label: 'Keep what I did here',
  hint: 'Send this phone’s change and use it on your other phones too.',
  confirmTitle: 'Keep this phone’s change?',
  confirmBody: `The change you made to ${subject} on this phone will replace the saved version.`,
  confirmAction: 'Keep this change',
});

const keepServer = (subject: string): SyncReviewChoice => ({
  id: 'keep_server',
  label: 'Use the saved version',
  hint: 'Undo the change on this phone. Keep what is already saved online.',
  confirmTitle: 'Use the saved version?',
  confirmBody: `This phone will forget its change to ${subject} and keep the version that is already saved.`,
  confirmAction: 'Use saved version',
});

/** Stock follows the cloud's figure, so what never goes up doesn't stay here either. */
const UNDO_STOCK_CHANGE: SyncReviewChoice = {
  id: 'dont_send',
  isUndo: true,
  label: 'Undo this stock change',
  hint: 'It is undone here as well. Stock goes back to the figure that is saved online.',
  confirmTitle: 'Undo this stock change?',
  confirmBody: 'Online will not get it, and stock on this device goes back to the figure that is saved online.',
  confirmAction: 'Undo it',
};

/**
 * choicesOf finds this one by identity, so it must be passed on as this object and not as a copy.
 */
const UNDO_HERE: SyncReviewChoice = {
  id: 'dont_send',
  isUndo: true,
  label: 'Undo this change',
  hint: 'It is undone here as well. This outlet goes on with what is saved online.',
  confirmTitle: 'Undo this change?',
  confirmBody: 'Online will not get it, and this phone goes back to what is saved online.',
  confirmAction: 'Undo it',
};

/**
 * Shares its id with the other ways to give up a change; only the wording is its own.
 */
const UNDO_VOID: SyncReviewChoice = {
  id: 'dont_send',
  isUndo: true,
  label: 'Undo the void',
  hint: 'The sale counts here again, as it does online, with its goods and its money.',
  confirmTitle: 'Undo this void?',
  confirmBody:
    'The sale counts on this phone again, as it does online. If its money was handed back, the drawer will be short of it.',
  confirmAction: 'Undo the void',
};

/** What was refused because of who made it, whoever is allowed to can take on. */
const sendInOwnName = ({ isColleagues }: NeedsReviewItem): SyncReviewChoice => ({
  id: 'send_in_own_name',
  label: isColleagues ? 'Send it in my name' : 'Try sending again',
  hint: isColleagues
    ? 'It goes online if you are allowed to do this.'
    : 'If an owner has allowed you to do this since.',
  confirmTitle: isColleagues ? 'Send this in your name?' : SEND_AGAIN.confirmTitle,
  confirmBody: isColleagues
    ? 'Online will take it for your change, and check what you are allowed to do.'
    : SEND_AGAIN.confirmBody,
  confirmAction: SEND_AGAIN.confirmAction,
});

/** The cloud can't tell whether an order was paid at two tills, or one payment written down at both. */
const PAID_TWICE: [SyncReviewChoice, SyncReviewChoice] = [
  {
    id: 'keep_device',
    label: 'The customer paid twice',
    hint: 'Both payments count. What is too much goes onto the customer’s account.',
    confirmTitle: 'Count both payments?',
    confirmBody: 'This payment goes onto the customer’s account, beside the one that is saved online.',
    confirmAction: 'Count both',
  },
  {
    id: 'keep_server',
    label: 'It is the same money',
    hint: 'It counts once. The payment that is saved online stays.',
    confirmTitle: 'Count it once?',
    confirmBody: 'This phone will forget its own payment and keep the one that is saved online.',
    confirmAction: 'Count it once',
  },
];

/**
 * Serves as a test and as a noun: null for what stands alone, otherwise the word that storyOf puts
 * into its sentence.
 */
const partOfSale = ({ entityType, saleId }: NeedsReviewItem) =>
  isPartOfSale(entityType, saleId) ? (STOCK_TYPES.includes(entityType) ? 'stock' : 'payment') : null;

function titleOf(item: NeedsReviewItem): string {
  if (partOfSale(item)) return 'This sale';
  const { local, saved } = sidesOf(item);
  // Null when the label is only a type and an id: “Product abcdef12…” ends up as “This product”.
  const label = nameOrNull(item.entityLabel);
  if (item.entityType === 'agent_visits') {
    // A label without a shop in it names nobody. From “Visit at Corner Shop” the start is cut off,
    // as it is put in front again below.
    const named = /^(shop )?visit$/i.test(label ?? '') ? null : label?.replace(/^visit at /i, '');
    const customer = firstText(item.localPayload?.customer_name, item.serverSnapshot?.customer_name, named);
    return customer ? `Visit at ${customer}` : 'Shop visit';
  }
  if (item.entityType === 'customers') {
    // What was typed here goes before the saved name, then the label, then the start of the id.
    return nameOf(local) ?? nameOf(saved) ?? label ?? `Customer ${item.entityId.slice(0, 8)}`.trim();
  }
  return label ?? `This ${entityTypeLabel(item.entityType).toLowerCase()}`;
}

const isRemoval = ({ entityType, operation, localPayload }: NeedsReviewItem) =>
  entityType === 'customers' && isCustomerRemovalPayload(operation, localPayload ?? {});

/** A void travels as its sale does, which is online already. */
function nounOf({ entityType, operation, localPayload }: NeedsReviewItem): string {
  // Only sales have a transaction in their payload. For others both values are undefined and the
  // checks fall through.
  const { payment_status, total_cents } = asRecord(localPayload?.transaction);
  if (entityType === 'order_cancellations' || CALLED_OFF.includes(payment_status)) return 'cancellation';
  if (entityTypeLabel(entityType) !== 'Sale') return 'change';
  // An update of a sale that is now completed is told as its payment.
  if (operation !== 'create') return payment_status === 'completed' ? 'payment' : 'change';
  // A missing total gives NaN, which is not below zero, so it is called a sale.
  return Number(total_cents) < 0 ? 'return' : 'sale';
}

/**
 * The first match wins, so the order of the checks is the ranking: a precise cause stands before a
 * technical problem, that before a conflict, and the two general sentences come last.
 */
function storyOf(item: NeedsReviewItem): Story {
  const error = item.lastError ?? '';
  const part = partOfSale(item);
  const story = (kind: Story['kind'], whatHappened: string) => ({ kind, whatHappened });
  const takenCode = item.entityType === 'products' && CODE_TAKEN.exec(error)?.[1];
  if (takenCode) {
    const code = /sku/i.test(takenCode) ? 'SKU' : 'barcode';
    const wayOut = `Give this one another ${code} and save it, and all of it goes online.`;
    return story('code_taken', `This did not save online, as another product has its ${code}. ${wayOut}`);
  }
  if (error === NEEDS_ITS_AUTHOR) return story('permission', NEEDS_ITS_AUTHOR);
  // Has to come before the check for a part of a sale, which would call it refused and leave
  // sending again as the only choice.
  if (isPaidTwice(item)) return story('paid_twice', 'This order was paid on another phone as well.');
  // Also stands before the permission check, so a payment of a sale that was denied is still told
  // as refused.
  if (part) return story('refused', `The ${part} of this sale did not save online. It is safe on this device.`);
  if (RETURN_REFUSED.test(error)) {
    return story('return_refused', 'These items were already returned, so this return was not accepted.');
  }
  // A colleague's change is worded in the third person, as the reader is not the one who was
  // refused.
  if (PERMISSION_REFUSED.test(error)) {
    if (isRemoval(item)) return story('permission', 'This phone cannot delete customers.');
    const who = item.isColleagues ? 'Whoever made this change does' : 'You do';
    return story('permission', `${who} not have permission to save ${item.isColleagues ? 'it' : 'this change'}.`);
  }
  if (item.entityType === 'agent_visits' && /already have an active visit/i.test(error)) {
    return story('visit', 'Another visit was still open, so this one could not start online.');
  }
  if (item.entityType === 'agent_visits' && /cannot reopen|ended visit/i.test(error)) {
    return story('visit', 'The visit ended on another phone.');
  }
  if (item.entityType === 'customers' && isCustomerMergedReview(error)) {
    return story('merged', CUSTOMER_MERGED_REVIEW_COPY);
  }
  if (TECHNICAL.test(error))
    return story('technical', 'This change did not save online because of a technical problem.');
  // Either sign is enough: the reason kept with the row, or the words of the error.
  if (item.retryPolicyReason === 'version_conflict' || /another device|version conflict/i.test(error)) {
    return story('conflict', 'This was also changed on another phone.');
  }
  // The error says nothing known, but there is a saved version, so the reader chooses between the
  // two.
  if (sidesOf(item).saved) return story('generic', 'This phone and the saved version do not agree.');
  return story('refused', `This ${nounOf(item)} did not save online. It is safe on this device.`);
}

/** Where online has no version of its own, the question is only whether to go on sending. */
function choicesWithoutSavedVersion(item: NeedsReviewItem, { kind }: Story): SyncReviewChoice[] {
  if (kind === 'return_refused') return [LEAVE_IT_HERE, SEND_AGAIN];
  // Asked before the rule for new sales: a void that is queued as a create would otherwise get no
  // way back.
  if (isVoid(item.entityType, item.localPayload)) return [SEND_AGAIN, UNDO_VOID];
  // Money that online has never heard of is not given up.
  if (item.operation === 'create' && isWholeSale(item.entityType)) return [SEND_AGAIN];
  // A refused removal of a customer is not offered for sending in one's own name; it goes on to
  // the removal actions below.
  const send = kind === 'permission' && !isRemoval(item) ? sendInOwnName(item) : SEND_AGAIN;
  if (kind === 'permission' && isDone(item)) return [send];
  if (STOCK_TYPES.includes(item.entityType)) return [send, UNDO_STOCK_CHANGE];
  if (!isRemoval(item) && isUndoneHere(item)) return [send, UNDO_HERE];
  // The removal flag is what leads to the offer to drop the removal instead of the general one.
  const stopped = explainStoppedUpload({
    ...item,
    willUpload: false,
    neverArrived: true,
    customerRemoval: isRemoval(item),
  });
  const actions = stopped?.actions ?? [SEND_AGAIN];
  // The plain send is taken out by identity when another one leads the list, so there are never
  // two buttons for sending.
  return send === SEND_AGAIN ? actions : [send, ...actions.filter((action) => action !== SEND_AGAIN)];
}

/**
 * Settles the special cases first, then offers the two versions for a real conflict, and otherwise
 * the choices about sending.
 */
function choicesOf(
  item: NeedsReviewItem,
  story: Story,
  subject: string,
  differences: Difference[],
): SyncReviewChoice[] {
  // These reuse the ids keep_device and keep_server, so they are told apart from an ordinary
  // choice only by their words.
  if (story.kind === 'paid_twice') return PAID_TWICE;
  if (partOfSale(item)) return [SEND_AGAIN];
  // Sending is not offered, as sendReviewedAgain passes over customers that were merged.
  if (story.kind === 'merged') return [keepServer(subject)];
  // Takes two to learn whether there is just one. With a price alone in dispute the buttons show
  // ₵155.00 and ₵158.00; with a price and a name they show no value. Differences told only as a
  // sentence, such as the shop location, have no values and don't count.
  const [only, another] = differences.filter(({ local, saved }) => local && saved);
  const isChoice = ['conflict', 'generic', 'visit'].includes(story.kind);
  // In this case sending again becomes keepOurs, which warns that the saved version is replaced,
  // and UNDO_HERE falls away because takeTheirs does the same.
  const isOvertaken = item.serverSnapshot && differences.length > 0 && ['technical', 'permission'].includes(story.kind);
  const disputed = another ? undefined : only;
  const keepOurs = { ...keepDevice(subject), value: disputed?.local };
  const takeTheirs = { ...keepServer(subject), value: disputed?.saved };
  if (isChoice) return [keepOurs, takeTheirs];
  const choices = choicesWithoutSavedVersion(item, story);
  // It was refused, and somebody has changed the same online since: sending it again would replace that.
  return isOvertaken
    ? [
        ...choices
          .filter((choice) => choice !== UNDO_HERE)
          .map((choice) => (choice.id === 'send_again' ? keepOurs : { ...choice, value: disputed?.local })),
        takeTheirs,
      ]
    : choices;
}

/** A product's stock goes up as movements of its own. */
const changedOf = ({ entityType }: NeedsReviewItem, side: Side): Side =>
  entityType === 'products' && side ? omit(side, ['stock_quantity']) : side;

/**
 * Added to the details only for the reader's own refused change. For a colleague's, the button to
 * send it in one's own name says as much.
 */
export const WHO_CAN_SEND = 'Whoever is allowed to do this can sign in here and send it.';

/**
 * Works out the story from the error and the differences from the two sides, then decides which of
 * them leads. The choices depend on both, so they come last.
 */
export function explainSyncReviewItem(item: NeedsReviewItem): SyncReviewExplanation {
  const { local, saved } = sidesOf(item);
  const [title, story] = [titleOf(item), storyOf(item)];
  // Only customers have a headline and a subtitle of their own.
  const customer =
    item.entityType === 'customers' ? compareCustomer(item.operation, local, saved, item.currency) : null;
  const others = GOODS.includes(item.entityType)
    ? compareGoods(changedOf(item, item.localPayload), changedOf(item, item.serverSnapshot), item.currency)
    : compareDocuments(local, saved, item.currency);
  // A part of a sale shows no differences of its record, as there is no version to choose.
  const ofRecord = partOfSale(item) ? [] : (customer?.differences ?? others);
  const changes = compareEdit(item);
  // If the records show no difference although online has a copy, the edit itself is asked what it
  // changed.
  const ofChange = saved && ofRecord.length === 0 ? changes : ofRecord;
  const differences = story.kind === 'paid_twice' ? comparePayments(local, saved, item) : ofChange;
  // A customer whose phone number differs gets “This phone changed the phone number.” instead of
  // the general conflict sentence. If the comparison has no headline, the story's sentence is used
  // after all.
  const comparisonLeads =
    !OUTRANKS_COMPARISON.test(story.whatHappened) && (customer?.isSpecific || story.kind === 'generic');
  const isForbidden = story.kind === 'permission' && !isRemoval(item);
  const namesWhat = isForbidden && /not allowed to/.test(item.lastError ?? '');
  // The cloud's own words are quoted where the story can't explain the refusal by itself. The
  // prefix is cut off, and if nothing remains the line is left out.
  const cloudsReason =
    (namesWhat || ['refused', 'code_taken'].includes(story.kind)) &&
    firstText(item.lastError?.replace(/^Needs review:/i, ''));
  // Without a saved copy the edit's own before and after are told. Empty parts are filtered out,
  // so no blank lines arise: a refused price gives its sentence and then “Online said: No.”.
  const details = [
    sentencesOf(!saved && changes.length > 0 ? changes : differences),
    cloudsReason && `Online said: ${cloudsReason}`,
    isForbidden && !item.isColleagues && WHO_CAN_SEND,
  ]
    .filter(Boolean)
    .join('\n');
  // Device words are put in only now. Earlier, OUTRANKS_COMPARISON needs the original sentence,
  // and choicesOf compares the original choice objects by identity.
  return {
    kind: story.kind,
    title,
    subtitle: customer?.subtitle ?? null,
    whatHappened: inDeviceWords((comparisonLeads && customer?.headline) || story.whatHappened),
    details: inDeviceWords(details) || null,
    choices: choicesOf(item, story, title.replace(/^This /, 'this '), differences).map(allInDeviceWords),
  };
}
