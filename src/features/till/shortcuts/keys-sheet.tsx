import { useState } from 'react';
import { KeyHint, Row, Sheet, Stack, Text } from '#ui/index.ts';
import { chordOf, formatChordLabel, type ShortcutId } from './chords.ts';
import { useShortcut } from './use-shortcut.ts';

const keysOf = (...ids: ShortcutId[]) => ids.map((id) => formatChordLabel(chordOf(id)));

const KEYS: Array<[string, string[]]> = [
  ['Search products', keysOf('focusSearch')],
  ['In the search: move, and add', ['↑', '↓', 'Enter']],
  ['In the search: choose a unit', ['Shift+Enter']],
  ['Pick a cart line', keysOf('previousLine', 'nextLine')],
  ['One more, one less', keysOf('increaseLine', 'decreaseLine')],
  ['Type the quantity', keysOf('typeLineQuantity')],
  ['Remove the line', keysOf('removeLine')],
  ['Choose a customer', keysOf('chooseCustomer')],
  ['Dynamic Pricing', keysOf('dynamicPricing')],
  ['Pause this sale', keysOf('pauseTill')],
  ['Paused sales', keysOf('pausedSales')],
  ['Open cart', keysOf('openCart')],
  ['Clear cart', keysOf('clearCart')],
  ['Take payment', keysOf('primaryContinue')],
];

/** The register's keys, behind the question mark. */
export function KeysSheet() {
  const [visible, setVisible] = useState(false);
  useShortcut('showKeys', () => setVisible(true));
  return (
    <Sheet visible={visible} onClose={() => setVisible(false)} title="Keys" width={420}>
      <Stack gap="sm">
        {KEYS.map(([action, keys]) => (
          <Row key={action} justify="space-between">
            <Text>{action}</Text>
            <Row gap="xs">
              {keys.map((key) => (
                <KeyHint key={key}>{key}</KeyHint>
              ))}
            </Row>
          </Row>
        ))}
      </Stack>
    </Sheet>
  );
}
