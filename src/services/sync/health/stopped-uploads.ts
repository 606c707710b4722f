// Why an upload has stopped and what frees it, in words for the person at the till.
import { isLocalSchemaFaultError } from '#db/schema-faults.ts';
import { NEEDS_ITS_AUTHOR } from '#services/outbox/frozen-work.ts';
import { MAX_PUSH_ATTEMPTS } from '#services/outbox/rules.ts';

/**
 * The text functions below rely on willUpload as it is given and never work it out again. A
 * missing pushAttempts counts as zero, and a missing or null lastError as an empty text.
 */
interface BlockedRow {
  entityType: string;
  operation: string;
  syncStatus?: string;
  retryPolicyReason?: string | null;
  lastError?: string | null;
  pushAttempts?: number;
  willUpload: boolean;
  customerRemoval?: boolean;
  /** A new record of which the cloud is not known to hold any copy. */
  neverArrived?: boolean;
}

/**
 * False does not yet mean stopped: a status such as 'processing' gives false too, so
 * explainStoppedUpload asks for that one separately. Only two reasons end the sending at once.
 * With any other reason, 'server_fault' for example, a failed row goes on until pushAttempts
 * reaches MAX_PUSH_ATTEMPTS.
 */
export const outboundWillUpload = (status: string, reason: string | null, pushAttempts: number): boolean =>
  (status === 'pending' || status === 'failed') &&
  reason !== 'non_retriable' &&
  reason !== 'needs_review' &&
  pushAttempts < MAX_PUSH_ATTEMPTS;

/**
 * A customer removal may travel under another operation, and then only the customerRemoval flag
 * gives it away.
 */
const isRemoval = (row: BlockedRow) =>
  row.entityType === 'customers' && (row.operation === 'delete' || row.customerRemoval === true);

const isExhausted = (row: BlockedRow) => (row.pushAttempts ?? 0) >= MAX_PUSH_ATTEMPTS;

export const canRetryBlockedOutbound = (row: Pick<BlockedRow, 'willUpload'>): boolean => !row.willUpload;

/**
 * Discarding needs the right to manage the queue on top of a stopped row; a retry needs only the
 * stopped row.
 */
export const canDiscardBlockedOutbound = (row: { willUpload: boolean; canManageQueue: boolean }): boolean =>
  row.canManageQueue && !row.willUpload;

export const canDropBlockedCustomerDelete = (row: BlockedRow): boolean => isRemoval(row) && !row.willUpload;

/**
 * Without the g flag, test() keeps no position between calls, so the two functions that share this
 * pattern cannot disturb each other.
 */
export const STAGE_ALREADY_REACHED = /fulfillment_superseded|fulfillment_already_applied/i;
const OFF_LISTING = /OFF_CATALOG_LISTING/;
const OFF_ORIGIN = /origin_listing_skipped|OFF_CATALOG_ORIGIN/;
/**
 * Matches anywhere in the text and in any case, so one word such as "json" is enough to replace
 * the whole message. '42p0' is a prefix and covers 42P08 as well.
 */
export const TECHNICAL =
  /is not defined|undefined is not|cannot read|typeerror|referenceerror|syntaxerror|econn|etimedout|42p0|42703|push_aborted|null is not|unexpected token|json/i;
const NEEDS_CHOICE = 'This needs a choice under Review before it can upload.';

/**
 * Null means that there is nothing to say, and the caller brings its own sentence. A blank error
 * without a reason shows it: '  ' is trimmed to '', no pattern matches, and '' || null gives null.
 * The order of the checks decides which sentence wins when several fit.
 */
export function plainLanguagePushError(error: string | null | undefined, retryReason?: string | null): string | null {
  const text = error?.trim() ?? '';
  // Either the stored reason or the wording is enough, so a row without a reason is still
  // recognised by its message.
  const is = (reason: string, words: RegExp) => retryReason?.trim() === reason || words.test(text);
  if (is('version_conflict', /version conflict/i)) {
    return 'Another device already saved a newer version of this record. Retry after sync, or keep the version on this phone from Review.';
  }
  // From here to 'store_not_selling' the text of the error itself is shown, and the fixed sentence
  // only fills in for an empty one. These checks stand before TECHNICAL, which would otherwise
  // swap such a text for the general sentence.
  if (is('non_retriable', /not allowed|permission denied/i))
    return text || 'This phone is not allowed to send this change.';
  if (is('needs_review', /needs review/i)) return text || NEEDS_CHOICE;
  if (is('store_not_selling', /not accepting/i)) return text || 'The store is not accepting new orders right now.';
  if (STAGE_ALREADY_REACHED.test(text))
    return 'The server already has this order at the same or a later delivery stage.';
  if (TECHNICAL.test(text))
    return 'The server could not accept this change. Retry, or contact support if it keeps failing.';
  return text || null;
}

/**
 * Gives both wordings of one case together: blockedUploadCopy shows the paragraph,
 * explainStoppedUpload the why. Reasons other than the two tested here share the last wording.
 */
function removalCopy({ retryPolicyReason: reason }: BlockedRow): { paragraph: string; why: string } {
  if (reason === 'non_retriable') {
    return {
      paragraph:
        'This phone is not allowed to delete customers, so Sync is not sending this removal. Drop it to stop waiting. The customer stays online.',
      why: 'Sync stopped because this phone is not allowed to delete customers.',
    };
  }
  if (reason === 'server_fault') {
    return {
      paragraph:
        'The server could not process this customer removal. Drop it to stop waiting; if it keeps coming back, contact support to repair the customer.',
      why: 'Sync stopped because the online system could not remove this customer.',
    };
  }
  return {
    paragraph: 'Sync is not sending this customer removal. Drop it to stop waiting. The customer stays online.',
    why: 'Sync stopped and is not sending this removal.',
  };
}

/**
 * Null when the text holds none of the codes; both callers then fall back to a wording of their
 * own. A text with both kinds of code counts as off the listing, since that is tested first.
 */
function offCatalogCopy(text: string): { paragraph: string; why: string } | null {
  if (OFF_LISTING.test(text)) {
    return {
      paragraph:
        'This product is not on this outlet’s catalog, so it was not turned on here. Drop this change if you do not need it.',
      why: 'Sync stopped because this product is not on this outlet’s list, so it was not turned on here.',
    };
  }
  if (!OFF_ORIGIN.test(text)) return null;
  return {
    paragraph: 'This product stayed on its previous catalog and was not listed at this outlet.',
    why: 'Sync stopped because this product stayed on its previous list and was not added here.',
  };
}

export function blockedUploadCopy(row: BlockedRow): string | null {
  if (row.willUpload) return null;
  if (isRemoval(row)) return removalCopy(row).paragraph;
  // Answered before the error text is looked at: plainLanguagePushError would show a non-empty
  // lastError here instead of pointing to Review.
  if (row.retryPolicyReason === 'needs_review') return NEEDS_CHOICE;
  // Must be tried before plainLanguagePushError, which returns the raw text of a 'non_retriable'
  // row, code and all.
  const offCatalog = row.retryPolicyReason === 'non_retriable' ? offCatalogCopy(row.lastError ?? '') : null;
  // Used only if neither the catalog codes nor the error give a sentence. A row with lastError
  // null, no reason and pushAttempts at the limit ends up with the first of the two.
  const stopped = isExhausted(row)
    ? 'Sync stopped retrying this change after several failures. Tap Retry on the full sync screen or open Review.'
    : 'Sync has stopped sending this.';
  return offCatalog?.paragraph ?? plainLanguagePushError(row.lastError, row.retryPolicyReason) ?? stopped;
}

export interface StoppedUploadAction {
  id: 'send_again' | 'dont_send' | 'update_phone' | 'drop_removal';
  label: string;
  hint: string;
  confirmTitle: string;
  confirmBody: string;
  confirmAction: string;
}

interface StoppedUpload {
  where: string;
  why: string;
  actions: StoppedUploadAction[];
}

export const SEND_AGAIN: StoppedUploadAction = {
  id: 'send_again',
  label: 'Try sending again',
  hint: 'Send what is on this phone.',
  confirmTitle: 'Send this again?',
  confirmBody: 'We will try to save this phone’s change online.',
  confirmAction: 'Send again',
};

const ONLINE_HAS_IT: StoppedUploadAction = {
  id: 'dont_send',
  label: 'Don’t send again',
  hint: 'Online already has it. This phone will stop waiting.',
  confirmTitle: 'Don’t send this again?',
  confirmBody: 'Online already has this. This phone will stop waiting.',
  confirmAction: 'Don’t send',
};

/**
 * Shares the id 'dont_send' with ONLINE_HAS_IT, so whoever handles the id does the same for both.
 * Only the words differ, because here the change will be missing online.
 */
export const LEAVE_IT_HERE: StoppedUploadAction = {
  id: 'dont_send',
  label: 'Leave it on this phone',
  hint: 'Online will not get this update.',
  confirmTitle: 'Leave this only on this phone?',
  confirmBody: 'Online does not have this yet. If you stop, it will not be sent.',
  confirmAction: 'Leave it here',
};

const UPDATE_PHONE: StoppedUploadAction = {
  id: 'update_phone',
  label: 'Update this phone',
  hint: 'Sync can send this after the phone is updated.',
  confirmTitle: 'Update this phone?',
  confirmBody: 'This change stays on this phone until the update finishes.',
  confirmAction: 'Update',
};

const DROP_REMOVAL: StoppedUploadAction = {
  id: 'drop_removal',
  label: 'Stop waiting',
  hint: 'The customer stays online.',
  confirmTitle: 'Stop waiting?',
  confirmBody: 'This phone will stop trying to remove the customer. They stay online.',
  confirmAction: 'Stop waiting',
};

const onlineHasCopy = (why: string): StoppedUpload => ({
  where: 'Online already has a saved copy.',
  why,
  actions: [ONLINE_HAS_IT, SEND_AGAIN],
});

/**
 * Sending comes first here and last in onlineHasCopy: giving up costs nothing when online has a
 * copy, but here it leaves the change on this phone alone.
 */
const onlyHere = (why: string, actions = [SEND_AGAIN, LEAVE_IT_HERE]): StoppedUpload => ({
  where: 'This change is still only on this phone.',
  why,
  actions,
});

/** Null for a row that will upload by itself, or is being sent. */
export function explainStoppedUpload(row: BlockedRow): StoppedUpload | null {
  if (row.willUpload || row.syncStatus === 'processing') return null;
  const text = row.lastError ?? '';
  const reason = row.retryPolicyReason;
  // Comes before every look at the error, so a stopped removal offers only the drop, even if its
  // text speaks of a conflict.
  if (isRemoval(row))
    return { where: 'The customer stays online.', why: removalCopy(row).why, actions: [DROP_REMOVAL] };
  if (STAGE_ALREADY_REACHED.test(text)) {
    const why =
      'This update is the same or older than what is already saved, so Sync stopped. You do not need to send it again.';
    return { where: 'Online already has this.', why, actions: [ONLINE_HAS_IT] };
  }
  // The wording counts as much as the reason, so a conflict is found on rows that carry only a
  // message.
  if (reason === 'version_conflict' || /version conflict|another device saved|newer version/i.test(text)) {
    return onlineHasCopy('This phone has a different change, so Sync stopped instead of overwriting what is online.');
  }
  // Only if the record reached the cloud: otherwise the user would discard a payment that exists nowhere else.
  if (reason === 'needs_review' && !row.neverArrived)
    return onlineHasCopy('Sync stopped and is waiting for you to choose which copy to keep.');
  // Compared as a whole, because the constant is itself the sentence to show. It has to precede
  // the 'non_retriable' check, which would take away the choice to send again.
  if (text === NEEDS_ITS_AUTHOR) return onlyHere(NEEDS_ITS_AUTHOR);
  // No offer to send again: the only way on is to leave the change here. Without a catalog code in
  // the text, the why speaks of what this phone may do.
  if (reason === 'non_retriable' || /OFF_CATALOG_(LISTING|ORIGIN)|origin_listing_skipped/i.test(text)) {
    const why = offCatalogCopy(text)?.why ?? 'Sync stopped because this phone is not allowed to send this change.';
    return { where: 'This change was not sent.', why, actions: [LEAVE_IT_HERE] };
  }
  // Asked before the server's faults, so a text that fits both is put down to this phone and leads
  // to an update.
  if (reason === 'local_schema_fault' || isLocalSchemaFaultError(text)) {
    const why = 'Sync stopped because this phone needs an update before it can send it. Online does not have it yet.';
    return onlyHere(why, [UPDATE_PHONE]);
  }
  if (reason === 'server_fault' || /42P08|42703|could not determine data type|column.*does not exist/i.test(text)) {
    return onlyHere(
      'Sync stopped because the online system had a problem saving it. Online does not have it yet. It will try again on its own.',
    );
  }
  // Also catches a 'needs_review' row that never arrived, unless its text matched something above.
  // It gets the default actions, with sending again first.
  return onlyHere(
    isExhausted(row)
      ? 'Sync tried several times and online did not accept it, so it stopped. Online does not have it yet.'
      : 'Sync stopped sending this. Online does not have it yet.',
  );
}
