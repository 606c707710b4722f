/*
 * Keeps the wording for starting, ending, undoing and force-ending a duty day in one place. Fixed
 * texts sit in one object, and texts that carry a person's name are small functions. Two of the
 * fixed texts are taken from the shared reasons for a stop that ended with its day, so a change
 * there shows here as well. The duty rules also use this wording, as the message of the error for
 * an undo that comes too late.
 */
import { ENDED_WITH_DAY } from '#lib/trade/field/reasons.ts';

/**
 * The 5 minutes in alsoEndingTheDayBody are plain text and must agree with UNDO_WINDOW_MS in
 * duty-rules.ts, since changing one does not change the other. The permission names in
 * forceEndDayNeedsPermission are plain text too. Being const, the object is read-only to
 * TypeScript and keeps each text as a literal type.
 */
export const DUTY_DAY_COPY = {
  startDay: 'Start day',
  endDay: 'End day',
  onTheDay: 'On the day',
  dayEnded: 'Day ended',
  undoEndDay: 'Undo end day',
  endDayNow: 'End day now',
  endDayNowQuestion: 'End day now?',
  endDayNowBody: 'This confirms End day immediately. You will not be able to undo.',
  endDayNowFailed: 'End day now failed',
  couldNotEndDayNow: 'Could not confirm End day',
  ownEndDayNowOnly: 'You can only confirm your own end day',
  startDayHint: 'Start day to record attendance. Visits are optional.',
  endDayWhenFinished: 'End day when you finish work. An open stop ends with the day.',
  endedWithTheDay: ENDED_WITH_DAY.self,
  undoBackOnTheDayOnly: 'Undo end day puts you back on the day only. It does not revive stops.',
  alsoEndingTheDay: 'Also ending the day?',
  alsoEndingTheDayBody:
    'You have 5 minutes to undo End day. Undo puts you back on the day only — it does not revive stops.',
  endDayIsFinal: 'You have undone End day once already, so this time it cannot be undone.',
  stayOnTheDay: 'Stay on the day',
  startDayStays: 'Your Start day stays.',
  startDayFirst: 'Start day first',
  startDayFirstBody: 'Start day to record attendance before beginning a visit.',
  startDayFailed: 'Start day failed',
  couldNotStartDay: 'Could not start day',
  gpsRequiredStartDay:
    'Could not get a GPS fix. Turn on location, move somewhere with a clearer signal, and try again.',
  endDayFailed: 'End day failed',
  couldNotEndDay: 'Could not end day',
  undoFailed: 'Undo failed',
  couldNotUndoEndDay: 'Could not undo end day',
  ownEndDayOnly: 'You can only end your own day',
  ownUndoEndDayOnly: 'You can only undo your own end day',
  endDayUndoExpired: 'End day can no longer be undone',
  forceEndDay: 'Force end day',
  forceEndDayQuestion: 'Force end day?',
  forceEndDayFailed: 'Force end day failed',
  couldNotForceEndDay: 'Could not force end day',
  forceEndDayNeedsPermission: 'Force end day needs visits:read_all or agents:manage. Ask an owner or manager.',
  forceEndDayImmediate: 'In / out / inferred for today. Force end day is immediate and permanent.',
  rosterEmptyHint:
    'Start day records attendance. Visits are optional. In, out, and inferred midnight end day show here.',
  inferredMidnightNote: ENDED_WITH_DAY.inferred,
} as const;

/**
 * The name goes in as given, so an empty one would leave a gap in the sentence.
 */
export const forceEndDayBody = (name: string): string =>
  `This immediately ends the day for ${name} and cannot be undone.`;

export const forceEndDayDone = (name: string): string => `${name}'s day ended.`;

export const forceEndDayA11y = (name: string): string => `Force end day ${name}`;
