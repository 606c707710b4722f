// What screens take of the duty day.
export {
  type AgentDutySession,
  findOpenDutySession,
  findUndoableDutySession,
  getDutySession,
  listTodayDutySessions,
} from './duty/duty-sessions.ts';
export {
  checkoutDutySession,
  forceCheckoutDutySession,
  inferForgottenDuty,
} from './duty/end-day.ts';
export { confirmDutyCheckout, isOpenDutyConflict, startDutySession, undoDutyCheckout } from './duty/start-day.ts';
