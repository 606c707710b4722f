import { formatStoreDateTime } from '#lib/calendar/store-instants.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { phoneText } from '#lib/phone.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { leadersOf, memberOfBusiness, othersInCharge, senderText } from '../members/members.ts';
import { pushToMember } from './web-push.ts';

type Message = Row<'messages'>;

/** Who is meant, where several have one name. */
export const withPhone = (name: unknown, phone: string | null | undefined): string =>
  `${name} (${phoneText(phone) || 'no phone'})`;

/** Inboxes begin with the newest. */
const saveAsNew = (cloud: Cloud, message: Partial<Message>): Message =>
  save(cloud, 'messages', { ...message, created_at: cloud.nowIso() }, { isBackdated: true });

/** Into the recipients' inboxes, and to their devices. One that is corrected takes the place of the first, and is new again. */
export function sendMessage(
  cloud: Cloud,
  content: Omit<Message, 'id' | 'created_at'>,
  recipients: readonly Row<'store_members'>[],
  id: string | null = null,
): Message {
  const message = saveAsNew(cloud, { ...content, id: id ?? newSyncUuid() });
  cloud.db.run('DELETE FROM message_recipients WHERE message_id = ?', message.id);
  for (const member of recipients) {
    save(cloud, 'message_recipients', { message_id: message.id, member_id: member.id });
    pushToMember(cloud, member, { title: message.subject, body: message.body.slice(0, 200), tag: message.id });
  }
  return message;
}

/** What somebody has done, for others to look into. */
export interface Deed extends Pick<Message, 'store_id' | 'type' | 'subject' | 'body'> {
  /** Who did it. The message comes from them. */
  by: string | null;
  /** Of this one: all that follow are told below the same words. */
  line: string;
  /** When it was done, which its line then begins with. */
  at?: string | null;
  /** What many people do each day: every reader has one message of it, whose lines say who did what. */
  isOfMany?: boolean;
}

/** Nobody reads about the owner, unless somebody else says it of them. */
const readersOf = (cloud: Cloud, { store_id, by }: Deed): Row<'store_members'>[] =>
  cloud.sentBy && cloud.sentBy !== by ? leadersOf(cloud, store_id) : othersInCharge(cloud, store_id, by);

const DATE = /^\d\d \w{3} \d{4}(, \d\d:\d\d)?(?=[,:])/;

/** By their dates, as several tills may each bring something of the same days. */
function inOrder(text: string): string {
  const lines = text.split('\n').map((line) => ({ line, ms: Date.parse(DATE.exec(line)?.[0] ?? '') }));
  if (lines.some(({ ms }) => Number.isNaN(ms))) return text;
  return lines
    .sort((a, b) => a.ms - b.ms)
    .map(({ line }) => line)
    .join('\n');
}

/**
 * To the others who run the outlet, unless it is for somebody else. A message goes on until one of its readers has opened it,
 * and is new with each line. What a device says of somebody may be a colleague's word, so each line ends in who has sent it.
 */
export function tellOf(cloud: Cloud, deed: Deed, readers = readersOf(cloud, deed)): void {
  const { by, line: done, at, isOfMany = false, ...words } = deed;
  cloud.toldOf.add(by);
  if (isOfMany && readers.length > 1) {
    for (const reader of readers) tellOf(cloud, deed, [reader]);
    return;
  }
  const { store_id, type, subject, body } = words;
  const sender_member_id = memberOfBusiness(cloud, store_id, by)?.id ?? readers[0]?.id;
  if (!sender_member_id || readers.length === 0) return;
  const isToSender = readers.every(({ user_id }) => user_id === cloud.sentBy);
  const sender = isToSender ? '' : senderText(cloud, by, cloud.sentBy);
  const what = done.replaceAll('\n', `${sender}\n`) + sender;
  const line = at ? `${formatStoreDateTime(at, cloud.db.get('stores', store_id)?.timezone)}: ${what}` : what;
  const alike = isOfMany ? { store_id, type, subject } : { store_id, type, subject, sender_member_id };
  const isUnread = ({ id }: Row<'messages'>) => {
    const told = cloud.db.where('message_recipients', { message_id: id });
    const hasIt = (reader: Row<'store_members'>) => told.some(({ member_id }) => member_id === reader.id);
    return told.every(({ read_at }) => !read_at) && readers.every(hasIt);
  };
  const told = cloud.db.where('messages', alike).findLast(isUnread);
  if (told) {
    const listAt = told.body.lastIndexOf('\n\n') + 2;
    const lines = inOrder(`${told.body.slice(listAt)}\n${line}`);
    saveAsNew(cloud, { id: told.id, body: told.body.slice(0, listAt) + lines });
  } else sendMessage(cloud, { ...words, sender_member_id, body: `${body}\n\n${line}`, priority: 'normal' }, readers);
}
