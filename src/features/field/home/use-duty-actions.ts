/*
 * Builds the press handlers of the duty bar: starting the day, checking out, undoing that checkout
 * and confirming it at once. They all go through one shared action, whose busy flag is returned
 * with them. Ending the day asks the rep first, and the session service is called only after the
 * answers.
 */
import { errorMessage } from '#lib/values.ts';
import { confirm, showInfo } from '#platform/alerts.ts';
import { DUTY_DAY_COPY as DAY } from '#services/field/duty/duty-copy.ts';
import {
  type AgentDutySession,
  checkoutDutySession,
  confirmDutyCheckout,
  undoDutyCheckout,
} from '#services/field/duty-session-service.ts';
import { dropVisit } from '#services/field/visits/cart-visit.ts';
import { useAction } from '#ui/index.ts';
import { agreesToLoseCart } from '../gate/agrees-to-lose-cart.ts';
import { startDayWithRetry } from '../gate/ensure-ready.ts';
import { currentFieldActor, type FieldActor } from '../gate/field-actor.ts';

type Day = AgentDutySession | null | undefined;

/** What the duty bar's buttons do. */
export function useDutyActions(days: { session: Day; undoable: Day }) {
  // The actor is looked up at the moment of the press, not at render; without one the press does
  // nothing.
  const { run, busy } = useAction(async (work: (actor: FieldActor) => Promise<unknown>) => {
    const actor = currentFieldActor();
    if (actor) await work(actor);
  });

  // Makes a handler for work on an existing day. The session id is added to the actor here, so the
  // work gets both in one object.
  const change =
    (
      day: Day,
      [title, fallback]: [string, string],
      work: (on: FieldActor & { sessionId: string }) => Promise<unknown>,
    ) =>
    () =>
      void run(async (actor) => {
        // With no day the press has no effect. A failure ends in a message with the given title,
        // and the fallback text is there for errors without a usable message.
        if (day)
          await work({ ...actor, sessionId: day.id }).catch((error) => showInfo(title, errorMessage(error, fallback)));
      });

  return {
    busy,
    // A failed start is only logged here; no message is shown from this handler.
    onStartDay: () =>
      void run((actor) =>
        startDayWithRetry(actor).catch((error) => console.warn('[AgentsHome] day not started', error)),
      ),
    onCheckout: change(days.session, [DAY.endDayFailed, DAY.couldNotEndDay], async (day) => {
      const answers = { confirmText: DAY.endDay, cancelText: DAY.stayOnTheDay };
      // The wording depends on whether this session's undo has been used up.
      const undo = days.session?.undo_used ? DAY.endDayIsFinal : DAY.alsoEndingTheDayBody;
      if (!(await confirm(`${DAY.endDay}?`, `${DAY.endDayWhenFinished} ${undo}`, answers))) return;
      // Asked after the first question and before the checkout, so refusing either one leaves the
      // session and the cart as they were.
      if (!(await agreesToLoseCart())) return;
      await checkoutDutySession(day);
      // Comes after the awaited checkout: if that fails, the error skips this line and the visit
      // is kept.
      dropVisit();
    }),
    onUndo: change(days.undoable, [DAY.undoFailed, DAY.couldNotUndoEndDay], undoDutyCheckout),
    onConfirmEndDay: change(days.undoable, [DAY.endDayNowFailed, DAY.couldNotEndDayNow], async (day) => {
      const answers = { confirmText: DAY.endDayNow, destructive: true };
      if (await confirm(DAY.endDayNowQuestion, DAY.endDayNowBody, answers)) await confirmDutyCheckout(day);
    }),
  };
}
