/*
 * Answers what people ask of their messages: reading and marking them, writing to the staff of an
 * outlet, and seeing or deleting what they wrote. A message is one row, with a further row for
 * each reader that holds the times of their marks. The wrapper around each route settles who is
 * calling before its handler runs. Readers are then held to rows under their own member id, while
 * statistics and deletion go through `sentByCaller`, which finds the outlet from the message
 * itself.
 */
import { RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { firstNumber, firstText, isEqual, isFlagOn } from '#lib/values.ts';
import { type Call, described, oncePerForm, withAccount } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, requireOneOf, requireText, textList } from '../core/input.ts';
import { found, invalid, Refusal } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { actorAt } from '../members/access.ts';
import { ANY_MEMBER, atOutlet, entry, type WorkCall } from '../members/entries.ts';
import { displayName } from '../members/members.ts';
import { messageCalls } from './calls.ts';
import { sendMessage } from './send.ts';

type Message = Row<'messages'>;
/**
 * Times, not flags: null means that it has not happened yet.
 */
type Marks = Pick<Row<'message_recipients'>, 'read_at' | 'acknowledged_at' | 'dismissed_at'>;

const MARKS = ['read_at', 'acknowledged_at', 'dismissed_at'] as const;
/** What people write. The cloud itself tells them of changes that did not stand. */
const ANNOUNCEMENT = 'announcement';
/**
 * Messages of the same instant are ordered by their row, so lists keep a steady order. The column
 * names its table because the inbox joins two of them.
 */
const NEWEST_FIRST = 'ORDER BY created_at DESC, messages.rowid DESC';
const DEFAULT_LIMIT = 200;

/**
 * Works for a bare message as well as for one joined with its marks: a message just sent, or one
 * in the sender's list, has none, and shows null for all three.
 */
function messageRecord({ db }: Cloud, message: Message & Partial<Marks>) {
  const sender = db.get('store_members', message.sender_member_id);
  const user = db.get('users', sender?.user_id);
  return {
    ...pick(message, ['id', 'type', 'subject', 'body', 'priority', 'created_at']),
    ...Object.fromEntries(MARKS.map((mark) => [mark, message[mark] ?? null])),
    sender_first_name: user?.first_name,
    sender_last_name: user?.last_name,
    sender_role: sender?.role,
  };
}

/**
 * Comes without a limit on purpose: the unread count needs all of them, and the inbox cuts its
 * list only after filtering.
 */
const receivedBy = (call: WorkCall) =>
  call.cloud.db.all<Message & Marks>(
    `SELECT * FROM messages JOIN message_recipients ON message_id = id WHERE member_id = ? ${NEWEST_FIRST}`,
    call.actor.member.id,
  );

/** Whatever is done with a message has also read it, as it stood then: what has been added since is still new. The first time counts. */
const mark = (column: keyof Marks) => (call: WorkCall) => {
  // A reader who saw the message as of 9:00 marks nothing if it now bears 10:00: the call ends
  // quietly and it stays unread. Without a time in the body the message's own is used, so the mark
  // is set.
  const { cloud, body } = call;
  const key = { message_id: requireText(call.params, 'id'), member_id: call.actor.member.id };
  const marks = found(cloud.db.find('message_recipients', key), 'Message');
  const { created_at } = found(cloud.db.get('messages', key.message_id), 'Message');
  if ((firstText(body.created_at) ?? created_at) < created_at) return;
  const now = cloud.nowIso();
  save(cloud, 'message_recipients', { ...key, read_at: marks.read_at ?? now, [column]: marks[column] ?? now });
};

function sentByCaller(call: Call): Message {
  const message = found(call.cloud.db.get('messages', call.params.id), 'Message');
  // What the cloud tells of somebody bears their name too.
  const isWritten = message.type === ANNOUNCEMENT;
  // Membership is looked up at the outlet of the message, as the caller may belong to several and
  // has named none.
  if (!isWritten || actorAt(call, message.store_id).member.id !== message.sender_member_id) {
    throw new Refusal(403, 'Only the sender of a message can do this.');
  }
  return message;
}

/** The form names the outlet. */
const atOutletOfMessage = entry((call, ...needs) => actorAt(call, requireText(call.body, 'storeId'), ...needs));

export const messageRoutes = described(messageCalls, {
  'GET /messages/inbox': atOutlet(ANY_MEMBER, (call) => {
    const { includeRead, includeDismissed, limit } = call.query;
    // The index counts what the filters above have left. Without a limit, 250 messages give the
    // newest 200 and whichever of the other 50 are unread. With a limit of 50 there are 50 at
    // most, read or not.
    const messages = receivedBy(call)
      .filter(({ read_at }) => includeRead !== 'false' || !read_at)
      .filter(({ dismissed_at }) => isFlagOn(includeDismissed) || !dismissed_at)
      // Else whoever has others told a lot hides what they have not read yet.
      .filter(({ read_at }, index) => index < (firstNumber(limit) ?? DEFAULT_LIMIT) || (!limit && !read_at));
    return { messages: messages.map((message) => messageRecord(call.cloud, message)) };
  }),

  'GET /messages/unread-count': atOutlet(ANY_MEMBER, (call) => ({
    count: receivedBy(call).filter(({ read_at }) => !read_at).length,
  })),

  'GET /messages/sent': atOutlet(ANY_MEMBER, (call) => {
    const sql = `SELECT * FROM messages WHERE sender_member_id = ? AND type = '${ANNOUNCEMENT}' ${NEWEST_FIRST} LIMIT ${DEFAULT_LIMIT}`;
    const messages = call.cloud.db.all<Message>(sql, call.actor.member.id);
    return { messages: messages.map((message) => messageRecord(call.cloud, message)) };
  }),

  'POST /messages': atOutletOfMessage(RUNS_OUTLET, (call) => {
    const { cloud, body, actor } = call;
    const staff = cloud.db
      .where('store_members', { store_id: actor.store.id, status: 'active', deleted_at: null })
      .filter(({ id }) => id !== actor.member.id);
    // An empty choice means everybody. Chosen ids that are not active staff here, or are the
    // sender's own, drop out silently, and the call is refused only if nobody is left.
    const chosen = textList(body.recipientMemberIds);
    const recipients = chosen.length === 0 ? staff : staff.filter(({ id }) => chosen.includes(id));
    if (recipients.length === 0) throw invalid('recipientMemberIds', 'Nobody at this outlet would get this message.');
    const idsOf = (members: Row<'store_members'>[]) => members.map(({ id }) => id).sort();
    const readersOf = ({ id }: Message) =>
      cloud.db
        .where('message_recipients', { message_id: id })
        .map(({ member_id }) => member_id)
        .sort();

    return oncePerForm(call, 'messages', { store_id: actor.store.id }, (id, first) => {
      const content = {
        store_id: actor.store.id,
        sender_member_id: actor.member.id,
        type: requireOneOf(body, 'type', [ANNOUNCEMENT]),
        subject: requireText(body, 'subject', 1, 200),
        body: requireText(body, 'body', 1, 100_000),
        priority: requireOneOf(body, 'priority', ['normal', 'high', 'urgent']),
      };
      // A form sent again answers with the first message only if text and readers are both
      // unchanged. Sent to everybody, it differs once somebody has joined in between. Both lists
      // of ids are sorted, so their order does not matter.
      const isSame =
        first && isEqual(pick(first, Object.keys(content)), content) && isEqual(readersOf(first), idsOf(recipients));
      return { message: messageRecord(cloud, isSame ? first : sendMessage(cloud, content, recipients, id)) };
    });
  }),

  'POST /messages/:id/read': atOutlet(ANY_MEMBER, mark('read_at')),
  'POST /messages/:id/acknowledge': atOutlet(ANY_MEMBER, mark('acknowledged_at')),
  'POST /messages/:id/dismiss': atOutlet(ANY_MEMBER, mark('dismissed_at')),

  'GET /messages/:id/stats': withAccount((call) => {
    const { cloud } = call;
    // `sentByCaller` throws for anybody but the sender, so no reader's marks are given away.
    const recipients = cloud.db.where('message_recipients', { message_id: sentByCaller(call).id });
    const countOf = (column: keyof Marks) => recipients.filter((recipient) => recipient[column]).length;
    return {
      recipient_count: recipients.length,
      read_count: countOf('read_at'),
      acknowledged_count: countOf('acknowledged_at'),
      dismissed_count: countOf('dismissed_at'),
      recipients: recipients.map((recipient) => ({
        ...pick(recipient, ['member_id', 'read_at', 'acknowledged_at']),
        name: displayName(cloud, cloud.db.get('store_members', recipient.member_id)?.user_id ?? null),
      })),
    };
  }),

  'DELETE /messages/:id': withAccount((call) => {
    // The check comes before both deletions. The message goes from its readers' inboxes too, along
    // with their marks.
    const { id } = sentByCaller(call);
    call.cloud.db.run('DELETE FROM message_recipients WHERE message_id = ?', id);
    call.cloud.db.run('DELETE FROM messages WHERE id = ?', id);
  }),
});
