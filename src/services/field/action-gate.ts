// The order of a rep's work: first the day, then the visit, then what is done there.
interface FieldState {
  hasOpenDuty: boolean;
  hasActiveVisit: boolean;
}

/** `will_begin`: the caller begins the visit itself. */
export type VisitIntent = 'require_existing' | 'will_begin';

/**
 * The day is checked before the visit, so a rep with neither is told to start the day first.
 */
export function evaluateFieldActionReadiness(state: FieldState & { applies: boolean }) {
  if (!state.applies) return 'proceed';
  if (!state.hasOpenDuty) return 'need_start_day';
  return state.hasActiveVisit ? 'proceed' : 'need_begin_visit';
}

export async function runFieldActionGate(gate: {
  applies: boolean;
  visitIntent: VisitIntent;
  loadState(): Promise<FieldState>;
  promptStartDay(): Promise<boolean>;
  promptBeginVisit(): Promise<boolean>;
  startDay(): Promise<unknown>;
  beginVisit?(): Promise<unknown>;
}): Promise<'ready' | 'cancelled'> {
  if (!gate.applies) return 'ready';
  // Loads the state afresh at each call, because the prompts and the steps after them can change
  // it.
  const look = async () => evaluateFieldActionReadiness({ applies: true, ...(await gate.loadState()) });

  let need = await look();
  if (need === 'need_start_day') {
    if (!(await gate.promptStartDay())) return 'cancelled';
    await gate.startDay();
    need = await look();
    // Starting the day is not taken on trust: if the state still shows no open duty, the action is
    // cancelled.
    if (need === 'need_start_day') return 'cancelled';
  }
  // A caller that begins the visit itself needs only the open day, so it is not prompted for a
  // visit.
  if (need === 'proceed' || gate.visitIntent === 'will_begin') return 'ready';
  if (!(await gate.promptBeginVisit())) return 'cancelled';
  await gate.beginVisit?.();
  // Without a beginVisit function, or when it had no effect, this last look decides.
  return (await gate.loadState()).hasActiveVisit ? 'ready' : 'cancelled';
}
