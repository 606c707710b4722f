/*
 * Shows where a rep stands in the duty day and offers the matching control: start, end, or a short
 * window to undo the end. The undo deadline is derived from the checkout time, and a timer redraws
 * the bar each second, so the countdown and the buttons follow the clock at each render. No duty
 * state is kept here: a press calls back to the parent, and new props bring the next state.
 */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { nowMs, parseTimeMs, SECOND_MS } from '#lib/time.ts';
import {
  formatDutyCountdown,
  formatDutyCountdownSpoken,
  formatDutyStartTime,
  formatDutyStartTimeSpoken,
} from '#services/field/duty/duty-clock.ts';
import { DUTY_DAY_COPY } from '#services/field/duty/duty-copy.ts';
import { undoDeadlineIso } from '#services/field/duty/duty-rules.ts';
import type { AgentDutySession } from '#services/field/duty-session-service.ts';
import { fieldRepDisplayName } from '#services/field/rep-profile.ts';
import type { AuthUser } from '#state/auth-store.ts';
import { Avatar, Button, IconButton, Text } from '#ui/index.ts';
import styles from './duty-day-bar.module.css';

interface DutyDayBarProps {
  session: Pick<AgentDutySession, 'status' | 'checkin_at'> | null;
  /** Its end comes first, also before the day begins. */
  onVisit?: boolean;
  /** The last End day, while it may be undone. */
  undoable: Pick<AgentDutySession, 'checkout_at'> | null;
  /**
   * False disables the start or end button, and also puts that disabled button in the place of the
   * undo pair.
   */
  canPunch: boolean;
  busy?: boolean;
  identity: Partial<AuthUser> | null;
  timezone?: string | null;
  /** Before the duty control. */
  actions?: ReactNode;
  onStartDay(): void;
  onCheckout(): void;
  onUndo(): void;
  onConfirmEndDay(): void;
  onUndoWindowEnd?(): void;
}

/** Redraws every second until the deadline, and tells of that once. */
function useDeadline(deadline: string | null, onReached?: () => void): void {
  // The value is not read; setting a new time is what forces the redraw.
  const [, setTime] = useState(0);
  // Holds the deadline already told of instead of a plain flag, so a later deadline gets its own
  // call.
  const told = useRef<string>(null);
  const tell = useEffectEvent(() => onReached?.());
  useEffect(() => {
    const endMs = parseTimeMs(deadline);
    if (endMs === null) return;
    function tick() {
      setTime(nowMs());
      // The null check above does not narrow the type inside a hoisted function, hence `Number`.
      if (nowMs() < Number(endMs)) return;
      clearInterval(timer);
      if (told.current !== deadline) tell();
      told.current = deadline;
    }
    // The timer must exist before the first `tick`: with a deadline already past, that tick clears
    // it at once, and would throw if `timer` were not yet set.
    const timer = setInterval(tick, SECOND_MS);
    tick();
    return () => clearInterval(timer);
  }, [deadline]);
}

export function DutyDayBar(props: DutyDayBarProps) {
  const { session, canPunch, busy, timezone } = props;
  const deadline = undoDeadlineIso(props.undoable?.checkout_at);
  useDeadline(deadline, props.onUndoWindowEnd);

  const name = fieldRepDisplayName(props.identity);
  // A day begun anew goes before the one that could be undone: undoing that would open two.
  const isOnTheDay = session?.status === 'open';
  // An empty string means that no undo is on offer. The tone, the small status line and the choice
  // of buttons all hang on it.
  const countdown = isOnTheDay ? '' : formatDutyCountdown(deadline);
  // The last case gives no detail and no spoken text; both stay undefined, and `filter(Boolean)`
  // drops the gap from the label. On the day, the label reads like "Yaw, On the day, started at
  // 16:01".
  const [tone, status, detail, spoken] = isOnTheDay
    ? [
        'success',
        DUTY_DAY_COPY.onTheDay,
        formatDutyStartTime(session.checkin_at, timezone),
        formatDutyStartTimeSpoken(session.checkin_at, timezone),
      ]
    : countdown
      ? ['warning', DUTY_DAY_COPY.dayEnded, countdown, formatDutyCountdownSpoken(deadline)]
      : ['neutral', DUTY_DAY_COPY.startDay];

  // `role="img"` with a label lets a screen reader say name, status and time as one phrase, with
  // the spoken form of the time in place of the digits shown.
  return (
    <div className={styles.bar}>
      <span className={styles.who} role="img" aria-label={[name, status, spoken].filter(Boolean).join(', ')}>
        <span className={styles.avatar} data-tone={tone}>
          <Avatar name={name || 'U'} seed={props.identity?.id} size={40} />
        </span>
        <span>
          {countdown && (
            <Text as="div" variant="xs" tone="muted">
              {status}
            </Text>
          )}
          <Text weight="bold" numeric>
            {detail}
          </Text>
        </span>
      </span>
      {props.actions}
      {countdown && canPunch ? (
        <span className={styles.undo}>
          <Button
            size="sm"
            variant="secondary"
            title={DUTY_DAY_COPY.undoEndDay}
            loading={busy}
            onPress={props.onUndo}
          />
          <IconButton icon="checkmark" label={DUTY_DAY_COPY.endDayNow} loading={busy} onPress={props.onConfirmEndDay} />
        </span>
      ) : (
        <Button
          size="sm"
          variant={isOnTheDay || props.onVisit ? 'secondary' : 'primary'}
          title={isOnTheDay ? DUTY_DAY_COPY.endDay : DUTY_DAY_COPY.startDay}
          disabled={!canPunch}
          loading={busy}
          onPress={isOnTheDay ? props.onCheckout : props.onStartDay}
        />
      )}
    </div>
  );
}
