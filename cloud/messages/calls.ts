/*
 * Describes as plain data what the message calls accept, return and refuse; no request is handled
 * here. The shapes that several calls share are defined once and put into the table at the end, so
 * a change to one of them reaches every call that uses it. The table is checked against CallShapes
 * with "satisfies", which keeps its exact paths and fields visible to whoever imports it.
 */
import {
  type CallShapes,
  integer,
  leftAlone,
  maybe,
  note,
  oneOf,
  orNull,
  record,
  text,
  time,
} from '../contract/words.ts';

/**
 * Used for what is sent as well as for what is returned, so a new level is accepted and shown
 * alike.
 */
const PRIORITY = oneOf('normal', 'high', 'urgent');

/**
 * A type that is missing from this list does not fit the reply, so a new kind of message from the
 * cloud needs its word here. Clients can send 'announcement' and nothing else. The last three
 * times are null until the recipient has done what they stand for.
 */
const message = record('Message', {
  id: text,
  type: note(
    oneOf(
      'announcement',
      'overruled_change',
      'late_sales',
      'refused_work',
      'kept_out',
      'received_twice',
      'moved_twice',
      'taken_twice',
      'joined_accounts',
      'other_phone',
      'supplier_phone',
      'other_name',
      'other_device',
      'new_places',
      'new_leaders',
      'cheap_terms',
      'cheap_packs',
      'lowered_goals',
      'missing_goals',
      'given_credit',
      'owed_too_much',
      'lost_money',
      'made_up',
      'written_off',
      'deleted_sales',
      'withdrawn_goods',
      'packed_short',
      'taken_for_orders',
      'explained_losses',
      'other_record',
      'named_sales',
      'earlier_day',
      'earlier_cash',
      'unpaid_goods',
      'agreed_prices',
      'short_prices',
      'visits_at_once',
      'van_stock',
      'van_oversold',
      'van_uncounted',
      'aside_uncounted',
      'payout_account',
      'taken_orders',
      'delivered_in_vain',
    ),
    'all but announcements come from the cloud itself, with who won, sold or sent it as the sender',
  ),
  subject: text,
  body: text,
  priority: PRIORITY,
  sender_first_name: orNull(text),
  sender_last_name: orNull(text),
  sender_role: text,
  created_at: time,
  read_at: orNull(time),
  acknowledged_at: orNull(time),
  dismissed_at: orNull(time),
});

/**
 * The store may be left out wherever this is used. Sending a message is stricter and names its own
 * required storeId.
 */
const atStore = { storeId: maybe(text) };

/**
 * Shared by read, acknowledge and dismiss. A message shown with one sale and extended by a second
 * before the tap has a newer created_at by then, and remains unread.
 */
const marked = {
  body: {
    ...leftAlone(atStore),
    created_at: note(maybe(time), 'of the message as it was shown. One that has gone on since stays as it is'),
  },
};

/**
 * Keyed by the HTTP status. Both the figures on recipients and the removal for everybody refuse
 * with it.
 */
const ONLY_SENDER = { 403: 'Only for its sender.' };

export const messageCalls = {
  'GET /messages/inbox': {
    about: 'Newest first. What was read, acknowledged and dismissed is kept for each recipient.',
    query: {
      ...atStore,
      includeRead: note(maybe(oneOf('true', 'false')), 'unless "false"'),
      includeDismissed: note(maybe(oneOf('true', 'false')), 'only if "true"'),
      limit: maybe(integer),
    },
    reply: { messages: [message] },
  },
  'GET /messages/unread-count': { query: atStore, reply: { count: integer } },
  'GET /messages/sent': { query: atStore, reply: { messages: [message] } },
  'POST /messages': {
    isRepeatable: true,
    body: {
      id: note(maybe(text), 'from the client; the same again is the same message'),
      storeId: text,
      type: oneOf('announcement'),
      subject: note(text, 'at most 200 characters'),
      body: text,
      priority: PRIORITY,
      recipientMemberIds: note([text], 'none: all staff'),
    },
    reply: { message },
  },
  'POST /messages/:id/read': marked,
  'POST /messages/:id/acknowledge': marked,
  'POST /messages/:id/dismiss': marked,
  'GET /messages/:id/stats': {
    reply: {
      recipient_count: integer,
      read_count: integer,
      acknowledged_count: integer,
      dismissed_count: integer,
      recipients: [{ member_id: text, name: text, read_at: orNull(time), acknowledged_at: orNull(time) }],
    },
    refuses: ONLY_SENDER,
  },
  'DELETE /messages/:id': { about: 'For everybody.', query: leftAlone(atStore), refuses: ONLY_SENDER },
} satisfies CallShapes;
