/*
 * Lets an approver be picked and sends the typed passcode to be checked for that person. The
 * digits live in this sheet; a full passcode runs `check`, whose result goes up through
 * `onApproved`. The sheet does not close itself on success, as the parent replaces it once it
 * holds the approval. A failure takes the place of the guidance text and leaves an empty field for
 * another try.
 */
import { useState } from 'react';
import { errorMessage } from '#lib/values.ts';
import { type Approver, approveWithPasscode } from '#services/till/agreed-prices.ts';
import type { AgreedPriceApproval } from '#state/cart-types.ts';
import { Avatar, IconButton, ModalTitle, PasscodeField, Pressable, Row, Sheet, Text, useAction } from '#ui/index.ts';
import styles from './approval-sheet.module.css';

const GUIDANCE = 'Someone who can set dynamic prices enters their passcode. Your sale stays on your account.';
const NOBODY = 'Nobody on this outlet can approve dynamic pricing.';

interface ApprovalSheetProps {
  storeId: string;
  managers: Approver[];
  onApproved(approval: AgreedPriceApproval): void;
  onClose(): void;
}

export function ApprovalSheet({ storeId, managers, onApproved, onClose }: ApprovalSheetProps) {
  const [chosenId, setChosenId] = useState<string>();
  const [passcode, setPasscode] = useState('');
  const [error, setError] = useState<string>();
  // Falls back to the first manager while nobody is chosen, and also when the chosen one has left
  // the list. It is undefined only for an empty list; then the text says that nobody can approve,
  // and neither the faces nor the keypad are drawn.
  const approver = managers.find(({ memberId }) => memberId === chosenId) ?? managers[0];

  // While a check runs, `check.busy` disables the faces and the keypad, so the approver cannot be
  // switched under a passcode that is being checked.
  const check = useAction(async (digits: string) => {
    try {
      if (approver) onApproved(await approveWithPasscode(storeId, approver.memberId, digits));
    } catch (failure) {
      setError(errorMessage(failure));
      // Empties the digits directly and not through `type('')`, which would also remove the error
      // set just before.
      setPasscode('');
    }
  });

  // The error stays until the next change of the digits, which turns the text back into guidance.
  function type(digits: string) {
    setPasscode(digits);
    setError(undefined);
  }

  // Digits typed for one approver mean nothing for another, so a switch empties the field and
  // drops the old error.
  function choose(memberId: string) {
    setChosenId(memberId);
    type('');
  }

  return (
    // All of the keypad shows on a small laptop and a small phone.
    <Sheet visible width={420} style={{ maxHeight: '100%' }} onClose={onClose}>
      <div className={styles.panel}>
        <IconButton icon="close" label="Close Dynamic Pricing" className={styles.close} onPress={onClose} />
        <header>
          <span className="eyebrow">Approval needed</span>
          <ModalTitle>Dynamic Pricing</ModalTitle>
        </header>
        <Text
          variant="sm"
          className={styles.guidance}
          tone={error ? 'danger' : 'muted'}
          role={error ? 'alert' : undefined}
        >
          {error ?? (approver ? GUIDANCE : NOBODY)}
        </Text>
        {approver && (
          <>
            <span className="eyebrow">Approver</span>
            <Row
              role="group"
              aria-label="Approver"
              gap={4}
              align="start"
              justify="safe center"
              className={styles.approvers}
            >
              {managers.map(({ memberId, label }) => (
                <Pressable
                  key={memberId}
                  aria-pressed={memberId === approver.memberId}
                  disabled={check.busy}
                  onPress={() => choose(memberId)}
                >
                  <Avatar name={label} size={44} />
                  <Text variant="xs" lines={2}>
                    {label}
                  </Text>
                </Pressable>
              ))}
            </Row>
            <Text
              variant="sm"
              weight="semiBold"
            >{`${approver.label} · ${approver.role === 'owner' ? 'Owner' : 'Manager'}`}</Text>
            <PasscodeField
              compact
              value={passcode}
              error={Boolean(error)}
              disabled={check.busy}
              onChange={type}
              onComplete={check.run}
            />
          </>
        )}
      </div>
    </Sheet>
  );
}
