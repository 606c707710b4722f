/*
 * Asks for the customer's wallet number and network, then charges in two steps. The first submit
 * checks the number and brings back the registered name; the second, once the cashier has compared
 * that name, prompts the customer. The flow holds the number, the channel and the answer, and this
 * form only draws that state and calls back into it.
 */
import type { FormEvent } from 'react';
import type { MomoFlow, MomoState, MomoTerms } from '#services/sales/payments/online/momo-flow.ts';
import {
  MOMO_NETWORKS,
  type MomoNetworkTheme,
  momoStatusMessageTone,
} from '#services/sales/payments/online/momo-rules.ts';
import { Button, cx, Icon, Pressable } from '#ui/index.ts';
import styles from './direct-receive.module.css';

export interface MomoStageProps {
  flow: MomoFlow;
  state: MomoState;
  network: MomoNetworkTheme;
  amount: string;
  /**
   * Without it there is no way back to offer, and the button is not drawn.
   */
  onCancel?(): void;
}

const BUSY_LABELS = { checking: 'Checking…', prompting: 'Prompting…' };

export function MomoEntry({ flow, state, network, amount, terms, onCancel }: MomoStageProps & { terms: MomoTerms }) {
  const { phone, busy, message } = state;
  // A check counts only for the amount it was made for. If 5000 cents were checked and the sale is
  // now 6000, the wallet is dropped and the form returns to the checking step.
  const wallet = state.wallet?.amountCents === terms.amountCents ? state.wallet : null;
  // A number is enough for the check, but a wallet that was found and is not active blocks the
  // prompt.
  const canGoOn = !busy && phone.trim() !== '' && (!wallet || wallet.status === 'active');
  const label = wallet ? 'Name matches, prompt customer' : 'Check wallet name';

  function submit(event: FormEvent): void {
    event.preventDefault();
    // Keeps the submit from reaching a form further up, which could otherwise act on it as its
    // own.
    event.stopPropagation();
    // The guard is needed here because the button is only marked with aria-disabled, so a press or
    // Enter still submits.
    if (canGoOn) void (wallet ? flow.prompt(terms) : flow.check(terms));
  }

  return (
    // A held Enter would run on from the check into the charge, before anybody has read the name.
    <form
      className={styles.entry}
      onSubmit={submit}
      onKeyDown={(event) => event.key === 'Enter' && event.repeat && event.preventDefault()}
    >
      <p className={styles.band}>
        {network.name}
        <b className="num">{amount}</b>
      </p>
      <div className={styles.tiles}>
        {MOMO_NETWORKS.map(({ id, name, color, ink }) => (
          <Pressable
            key={id}
            aria-pressed={id === network.id}
            disabled={busy !== null}
            style={{ background: color, color: ink }}
            onPress={() => flow.setChannel(id)}
          >
            {id === network.id && <Icon name="checkmark-circle" size={18} />}
            {name}
          </Pressable>
        ))}
      </div>
      <input
        // biome-ignore lint/a11y/noAutofocus: the number is the first thing that is asked
        autoFocus
        type="tel"
        aria-label="MoMo number"
        placeholder="0244 000 000"
        autoComplete="off"
        className={cx('num', styles.phone)}
        readOnly={busy !== null}
        value={phone}
        onChange={(event) => flow.setPhone(event.target.value)}
      />
      <div aria-live="polite" className={styles.answer}>
        {wallet ? (
          <p className={styles.wallet}>
            Registered wallet name
            <b>{wallet.name}</b>
            Confirm this name matches the customer.
          </p>
        ) : (
          <p className="muted">Prompt this number</p>
        )}
        {message && (
          <p className={styles.message} data-tone={momoStatusMessageTone(message)}>
            {message}
          </p>
        )}
      </div>
      <div className={styles.actions}>
        {onCancel && <Button variant="outline" title="Back" disabled={busy !== null} onPress={onCancel} />}
        <button
          type="submit"
          aria-label="Prompt customer"
          aria-description={label}
          aria-disabled={!canGoOn}
          className={styles.go}
        >
          {busy ? BUSY_LABELS[busy] : label}
        </button>
      </div>
    </form>
  );
}
