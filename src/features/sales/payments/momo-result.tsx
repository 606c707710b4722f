/*
 * Shows where a charge stands after it was sent: waiting, paid, failed or in need of review. The
 * phase picks the icon, the headline and the buttons. Going back and trying again both return
 * through the flow, while continuing and closing are left to the caller.
 */
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { toIso } from '#lib/time.ts';
import type { MomoPhase } from '#services/sales/payments/online/momo-flow.ts';
import { momoFailureGlance } from '#services/sales/payments/online/momo-rules.ts';
import { excessInWords } from '#services/sales/payments/online/open-charges.ts';
import { Icon, type IconName, Pressable } from '#ui/index.ts';
import styles from './direct-receive.module.css';
import type { MomoStageProps } from './momo-entry.tsx';

type ResultPhase = Exclude<MomoPhase, 'entry'>;

/**
 * "failed" has no headline on purpose of the lookup below: the default there then takes a short
 * one from the failure message.
 */
const LOOKS: Record<ResultPhase, { icon: IconName; headline?: string }> = {
  waiting: { icon: 'phone-portrait-outline', headline: 'Waiting for customer' },
  paid: { icon: 'checkmark', headline: 'Paid' },
  failed: { icon: 'close' },
  review: { icon: 'alert', headline: 'Payment captured; sale needs review' },
};

export function MomoResult(props: MomoStageProps & { phase: ResultPhase; onContinue(): void }) {
  const { flow, state, phase, network, amount, onContinue, onCancel } = props;
  const { icon, headline = momoFailureGlance(state.message) } = LOOKS[phase];
  // Missing when there is no charge, and then no notice of an earlier prompt appears. A charge
  // sent at 1000 in a flow opened at 5000 counts as earlier; one sent at 6000 does not.
  const sentAt = state.charge?.sentAt;
  // Drawn in any phase when there are words for it, unlike the state's message, which is hidden
  // once paid.
  const excess = excessInWords(state.charge);
  // Days later, last week's "Paid" must not pass for the payment that the customer has come to make now.
  const earlier = sentAt && sentAt < flow.openedAt && formatStoreDateTime(toIso(sentAt));
  return (
    <section aria-label={headline} className={styles.result} data-phase={phase}>
      <div role="status" className={styles.news}>
        <span className={styles.badge}>
          <Icon name={icon} />
        </span>
        <h2>{headline}</h2>
        <b className="num">{amount}</b>
        {phase !== 'paid' && state.message && <p>{state.message}</p>}
        {excess && <p>{excess}</p>}
        {earlier && <p>This is the earlier prompt of {earlier}, not a new one.</p>}
        {phase === 'waiting' && <span className={styles.pill}>{network.name}</span>}
      </div>
      <div className={styles.actions}>
        {phase === 'waiting' && <Pressable onPress={flow.back}>Back</Pressable>}
        {phase === 'paid' && (
          <Pressable autoFocus data-main onPress={onContinue}>
            Continue
          </Pressable>
        )}
        {phase === 'failed' && (
          <Pressable autoFocus data-main onPress={flow.back}>
            Try again
          </Pressable>
        )}
        {phase === 'failed' && onCancel && <Pressable onPress={onCancel}>Other payment method</Pressable>}
        {phase === 'review' && onCancel && (
          <Pressable data-main aria-label="Close payment review" onPress={onCancel}>
            Close
          </Pressable>
        )}
      </div>
    </section>
  );
}
