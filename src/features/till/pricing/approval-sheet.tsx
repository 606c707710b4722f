import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { errorMessage } from '#lib/values.ts';
import { approveWithPasscode, listApprovers } from '#services/till/agreed-prices.ts';
import type { AgreedPriceApproval } from '#stores/cart-types.ts';
import { Choices, PasscodeField, Sheet, Stack, Text } from '#ui/index.ts';

const GUIDANCE = 'Someone who can set dynamic prices enters their passcode. Your sale stays on your account.';
const NOBODY = 'Nobody on this outlet can approve dynamic pricing.';

interface ApprovalSheetProps {
  storeId: string;
  onApproved(approval: AgreedPriceApproval): void;
  onClose(): void;
}

export function ApprovalSheet({ storeId, onApproved, onClose }: ApprovalSheetProps) {
  const approvers = useLocalQuery(['store_members'], () => listApprovers(storeId), [storeId]).data;
  const [chosenId, setChosenId] = useState<string>();
  const [passcode, setPasscode] = useState('');
  const [error, setError] = useState<string>();
  const memberId = chosenId ?? approvers?.[0]?.memberId;

  async function check(digits: string) {
    try {
      if (memberId) onApproved(await approveWithPasscode(storeId, memberId, digits));
    } catch (failure) {
      setError(errorMessage(failure));
      setPasscode('');
    }
  }

  return (
    <Sheet visible title="Dynamic Pricing" subtitle="Approval needed" width={420} onClose={onClose}>
      <Stack gap="md">
        <Text
          variant="sm"
          style={{ minHeight: '2lh' }}
          tone={error ? 'danger' : 'muted'}
          role={error ? 'alert' : undefined}
        >
          {error ?? (approvers?.length === 0 ? NOBODY : GUIDANCE)}
        </Text>
        {approvers && memberId && (
          <>
            <Choices
              label="Approver"
              layout="strip"
              options={approvers.map((approver) => ({ id: approver.memberId, label: approver.label }))}
              value={memberId}
              onChange={setChosenId}
            />
            <PasscodeField
              value={passcode}
              error={Boolean(error) && !passcode}
              onChange={setPasscode}
              onComplete={check}
            />
          </>
        )}
      </Stack>
    </Sheet>
  );
}
