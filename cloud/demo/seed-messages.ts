/*
 * Posts a few past staff announcements at the Adum outlet and records who received and read them.
 * Each message is written inside time.at, so its creation time and the read times come from the
 * moment it was sent. People and memberships come from the demo constants, with nothing looked up.
 */
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, type DemoPersonKey, demoId, demoMemberId } from './business.ts';
import type { Timeline } from './timeline.ts';

interface PastMessage {
  daysAgo: number;
  from: DemoPersonKey;
  subject: string;
  body: string;
  priority?: string;
}

/**
 * The message id is made from the subject, so two messages need different subjects.
 */
const MESSAGES: PastMessage[] = [
  {
    daysAgo: 9,
    from: 'abena',
    subject: 'Rice has come in',
    body: 'Thirty bags of the 25 kg are on the floor. Please sell the older ones first.',
  },
  {
    daysAgo: 4,
    from: 'kwabena',
    subject: 'Count the drawer twice this week',
    body: 'Once at two o’clock and once at closing. Write the figure on the day close slip.',
    priority: 'high',
  },
  {
    daysAgo: 1,
    from: 'kwabena',
    subject: 'Noodles are on their way',
    body: 'Ten cartons left Oforikrom this afternoon. Whoever opens tomorrow receives them.',
  },
];

/** Everybody has read all but the last. */
export function seedMessages(cloud: Cloud, time: Timeline): void {
  // Suspended people are left out of the recipients.
  const staff = Object.values(DEMO_PEOPLE).filter(({ suspended }) => !suspended);
  for (const { daysAgo, from, subject, body, priority = 'normal' } of MESSAGES) {
    time.at(time.daysAgo(daysAgo, 17.25), () => {
      const message = save(cloud, 'messages', {
        id: demoId('messages', subject),
        store_id: DEMO_OUTLETS.adum.id,
        sender_member_id: demoMemberId(from),
        type: 'announcement',
        subject,
        body,
        priority,
        created_at: cloud.nowIso(),
      });
      for (const { key } of staff.filter((person) => person.key !== from)) {
        // Older messages count as read at the moment of sending, 17:15 that day; one from
        // yesterday gets null and stays unread.
        const read_at = daysAgo > 1 ? cloud.nowIso() : null;
        save(cloud, 'message_recipients', { message_id: message.id, member_id: demoMemberId(key), read_at });
      }
    });
  }
}
