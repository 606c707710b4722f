/*
 * Shows the till's keys in four groups, each a map from a task to the labels of its keys. Chords
 * known to the bindings are looked up through chordOf on each render, so a rebound key appears
 * under its new label. The rest are written out as text and must be edited by hand when their
 * handling changes. chordOf reads the store without subscribing, so a new binding does not by
 * itself redraw an open sheet.
 */
import { router } from '#platform/navigation.ts';
import { Button, KeyHint, Row, Sheet, Text } from '#ui/index.ts';
import type { ShortcutId } from './actions.ts';
import { chordOf } from './bindings.ts';
import { formatChordLabel } from './chords.ts';
import styles from './keys-sheet.module.css';
import { useOpenCashDrawerAction } from './use-cash-drawer.ts';

/**
 * Rows appear in the order of the properties, and the task's text is also the React key of its
 * row.
 */
type Keys = Record<string, string[]>;

/**
 * One label for each id, in the order given: previousLine and nextLine give "↑" and "↓".
 */
const keysOf = (...ids: ShortcutId[]) => ids.map((id) => formatChordLabel(chordOf(id)));

/**
 * A function and not a constant, because a constant would keep the chords that were bound when the
 * module loaded.
 */
const saleKeys = (): Keys => ({
  'Pick a cart line': keysOf('previousLine', 'nextLine'),
  'One more, one less': keysOf('increaseLine', 'decreaseLine'),
  'Remove the line': keysOf('removeLine'),
  'Pause this sale': keysOf('pauseTill'),
  'Clear cart': keysOf('clearCart'),
  'Take payment': keysOf('primaryContinue'),
});

const registerKeys = (): Keys => ({
  'Search products': keysOf('focusSearch'),
  'Move through what is found': ['↑', '↓'],
  'Add it': ['Enter'],
  'Choose its unit': ['Shift+Enter'],
  'Go through the goods without a search': ['Tab', '← ↑ ↓ →'],
  'Clear the search, then leave it': keysOf('clearSearchOrBack'),
  'Open cart': keysOf('openCart'),
});

/**
 * Alt with a digit is spelled out because it is no binding: the store refuses it as a chord, and
 * the selectPayment actions default to the bare digits.
 */
const paymentKeys = (): Keys => ({
  'Pick a quick amount': ['↑', '↓'],
  'Choose a method': ['Alt+1…9'],
  'Complete the sale': keysOf('primaryContinue'),
  'Print the receipt': keysOf('printReceipt'),
});

/**
 * Labels serve as React keys within a row, so those of one task must differ.
 */
function KeyGroup({ title, keys }: { title: string; keys: Keys }) {
  return (
    <section className={styles.group}>
      <h3 className="eyebrow">{title}</h3>
      {Object.entries(keys).map(([action, labels]) => (
        <Row key={action} gap="xs">
          <Text variant="sm">{action}</Text>
          <span className="sr">{labels.join(', ')}</span>
          {labels.map((label) => (
            <KeyHint key={label}>{label}</KeyHint>
          ))}
        </Row>
      ))}
    </section>
  );
}

export function KeysSheet({ onClose }: { onClose(): void }) {
  // Without the permission `canOpen` is false, and spreading false adds nothing, so the drawer's
  // row is left out.
  const till: Keys = {
    ...(useOpenCashDrawerAction().canOpen && { 'Open cash drawer (No Sale)': keysOf('openCashDrawer') }),
    'Force sync now': keysOf('forceSync'),
    'Session lock (instant)': ['Ctrl+`'],
    'Session lock (hold)': ['` (hold 3s)'],
  };
  function changeKeys() {
    onClose();
    router.push('/settings/keyboard-shortcuts');
  }
  const actions = <Button variant="secondary" size="sm" title="Change keys" onPress={changeKeys} />;
  return (
    <Sheet visible title="Keys" actions={actions} width={720} onClose={onClose}>
      <div className={styles.groups}>
        <KeyGroup title="At the register" keys={registerKeys()} />
        <KeyGroup title="In the sale" keys={saleKeys()} />
        <KeyGroup title="Taking payment" keys={paymentKeys()} />
        <KeyGroup title="The till" keys={till} />
      </div>
    </Sheet>
  );
}
