// People are paid by the figures of the road, so each says what it counts.
export const RETURNS_STAY_IN = 'Returns are not taken off.';

export const RETURNED_WHEN = '“Returned” is what came back of van sales, on the day it came back.';

export const VAN_AND_COLLECTED = 'Van + collected';

export const COUNTED_ONCE = `“${VAN_AND_COLLECTED}” counts a van sale and the money that pays it once, on the day of whichever came first.`;

export const COUNTED_WHEN =
  'An order counts under Booked on the day it was booked, and under Van on the day it is delivered: the same goods are in both, so pay by one of them and not by their sum. A cheque counts on the day it clears. What is changed, voided, cancelled or bounces later counts on that later day, so a past day stays as it was and a later sum may be below zero.';

/** Work that was done offline must be paid, however late it arrives. */
export const SENT_LATE = 'Only what a phone had not sent yet is still added to the day on which it was done.';

export const OF_EARLIER_DAYS = 'What was delivered, cleared or voided today counts too.';
