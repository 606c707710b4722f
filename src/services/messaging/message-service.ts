// Staff messages live in the cloud only, so all of this needs a network.
import * as v from 'valibot';
import { RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import type { MaybeRole } from '#services/auth/permissions/role-table.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { createOfForm } from '#services/cloud/once-per-form.ts';
import { checked, listOf, numeric, textOrNull } from '#services/cloud/reply.ts';

/**
 * Fields not named here are passed on as they came. created_at is required because mark sends it
 * back with the id.
 */
const Message = v.looseObject({
  id: v.string(),
  type: textOrNull,
  subject: v.string(),
  body: v.string(),
  priority: textOrNull,
  sender_first_name: textOrNull,
  sender_last_name: textOrNull,
  sender_role: textOrNull,
  created_at: v.string(),
  read_at: textOrNull,
  acknowledged_at: textOrNull,
  dismissed_at: textOrNull,
});

const Messages = v.object({ messages: listOf(Message) });

/**
 * Loose, so a count that is not named here, such as dismissed_count, still reaches the caller,
 * though without a checked type.
 */
const Stats = v.looseObject({
  recipient_count: numeric,
  read_count: numeric,
  acknowledged_count: numeric,
  recipients: listOf(
    v.looseObject({ member_id: v.string(), name: textOrNull, read_at: textOrNull, acknowledged_at: textOrNull }),
  ),
});

export type StaffMessage = v.InferOutput<typeof Message>;

export type MessagePriority = 'normal' | 'high' | 'urgent';

interface NewMessage {
  storeId: string;
  type: 'announcement';
  subject: string;
  body: string;
  priority: MessagePriority;
  /** Empty for all staff. */
  recipientMemberIds: string[];
}

interface InboxOptions {
  includeRead?: boolean;
  includeDismissed?: boolean;
  limit?: number;
}

/**
 * createMessage does not consult this, so whoever offers the form has to ask first.
 */
export const canComposeMessages = (role: MaybeRole): boolean => RUNS_OUTLET.includes(role);

const messagesAt = async (path: string, signal?: AbortSignal) =>
  (await checked(Messages, apiClient.get(path, undefined, { signal }))).messages;

/** As it was shown: it may say more by now. */
const mark =
  (how: string) =>
  async ({ id, created_at }: Pick<StaffMessage, 'id' | 'created_at'>, storeId: string) =>
    void (await apiClient.post(apiPath`/messages/${id}/${how}`, { storeId, created_at }));

/**
 * The mark methods take the message and not just its id, since created_at goes along in the body.
 * For id 'm1', markAsRead posts to /messages/m1/read.
 */
export const messageService = {
  getInbox(storeId: string, { includeRead, includeDismissed, limit }: InboxOptions = {}, signal?: AbortSignal) {
    const query = new URLSearchParams({ storeId });
    // Only an explicit false is sent, and below only a true includeDismissed; in the other cases
    // the cloud's own default decides.
    if (includeRead === false) query.set('includeRead', 'false');
    if (includeDismissed) query.set('includeDismissed', 'true');
    // A limit of 0 is left out just like a missing one.
    if (limit) query.set('limit', String(limit));
    return messagesAt(`/messages/inbox?${query}`, signal);
  },

  async getUnreadCount(storeId: string): Promise<number> {
    // Asked by the clock: it must not put a cashier out in mid-sale. The sync asks her for the passcode.
    const reply = apiClient.get(apiPath`/messages/unread-count?storeId=${storeId}`, undefined, {
      skipSessionInvalidation: true,
    });
    return (await checked(v.object({ count: numeric }), reply)).count;
  },

  // When a draft is sent again after a lost answer, it must carry the same formId. That is what
  // ties the second request to the first, so that the message goes out once and not twice.
  async createMessage(input: NewMessage, formId: string): Promise<StaffMessage> {
    const reply = createOfForm('/messages', formId, input);
    return (await checked(v.object({ message: Message }), reply)).message;
  },

  markAsRead: mark('read'),
  acknowledgeMessage: mark('acknowledge'),
  dismissMessage: mark('dismiss'),

  getMessageStats: (messageId: string, signal?: AbortSignal) =>
    checked(Stats, apiClient.get(apiPath`/messages/${messageId}/stats`, undefined, { signal })),

  getSentMessages: (storeId: string, signal?: AbortSignal) =>
    messagesAt(apiPath`/messages/sent?storeId=${storeId}`, signal),

  // Takes the message away from every recipient, whereas dismissMessage hides it for the caller
  // alone. The cloud answers 403 to someone who did not send it.
  async deleteMessage(messageId: string, storeId: string): Promise<void> {
    await apiClient.delete(apiPath`/messages/${messageId}?storeId=${storeId}`);
  },
};
