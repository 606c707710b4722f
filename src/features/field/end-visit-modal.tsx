/*
 * Shows what a visit achieved and asks for confirmation before it ends, with a reason when nothing
 * productive was done. The same sheet serves a rep's own visit, a blank one that will be
 * discarded, and a manager closing someone else's. Whether a reason is needed and what blocks the
 * ending are worked out on each render from the breakdown and the choice, so no separate state can
 * drift from them. The caller does the ending and reports its progress through `ending`.
 */
import { useState } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { DUTY_DAY_COPY } from '#services/field/duty/duty-copy.ts';
import {
  END_VISIT_BLANK_TITLE,
  END_VISIT_CONFIRM_LABEL,
  END_VISIT_FORCE_TITLE,
  END_VISIT_TITLE,
  endVisitConfirmBlock,
  endVisitNeedsReason,
  UNPRODUCTIVE_REASON_LABELS,
  UNPRODUCTIVE_REASONS,
  type UnproductiveReason,
  type VisitBreakdown,
} from '#services/field/visits/productivity.ts';
import { Banner, Button, Choices, KeyValueList, reveal, Sheet, Stack, Text } from '#ui/index.ts';

interface EndVisitModalProps {
  visible: boolean;
  durationLabel: string;
  /**
   * May be missing or null; the sheet then shows zero amounts and zero tickets, and leaves out the
   * activity and cheque rows.
   */
  breakdown?: VisitBreakdown | null;
  currencyCode: string;
  /**
   * While true, Stay, the discard button and the reasons are disabled and the confirm button shows
   * as loading, so the answer cannot change under a running request.
   */
  ending?: boolean;
  /** A manager ends another rep's visit. */
  forceClose?: { agentName?: string | null; customerName?: string | null } | null;
  /** The visit has no work, and will be discarded. */
  blank?: boolean;
  /** On the rep's other phone, which may still hold work of it. */
  begunElsewhere?: boolean;
  /** Offered to a rep who began the visit by mistake. */
  onDiscard?(): void;
  onCancel(): void;
  /**
   * Called only when nothing blocks. The reason is null whenever none was needed, so a null here
   * does not mean that the rep skipped the question.
   */
  onConfirm(reason: UnproductiveReason | null): void;
}

const REASON_LABEL = 'No-sale reason (required)';
const REASONS = UNPRODUCTIVE_REASONS.map((id) => ({ id, label: UNPRODUCTIVE_REASON_LABELS[id] }));

/** Asks, and leaves the ending to its caller. Each opening starts without a reason. */
export function EndVisitModal({ visible, ...rest }: EndVisitModalProps) {
  // Closing unmounts the inner sheet, and its state goes with it. Keeping it mounted and merely
  // hidden would carry the last visit's reason into the next one.
  return visible ? <OpenEndVisitModal {...rest} /> : null;
}

function OpenEndVisitModal(props: Omit<EndVisitModalProps, 'visible'>) {
  const {
    durationLabel,
    breakdown,
    currencyCode,
    ending = false,
    forceClose,
    blank = false,
    begunElsewhere = false,
    onDiscard,
    onCancel,
    onConfirm,
  } = props;
  const [reason, setReason] = useState<UnproductiveReason | null>(null);
  // Set by pressing confirm while something blocks. Until then the missing reason is not shown as
  // an error, so the sheet does not open with a complaint.
  const [tried, setTried] = useState(false);
  // The breakdown and `blank` decide this together, so it can change while the sheet is open if
  // the caller passes a newer breakdown. A reason chosen before that is then not sent.
  const needsReason = endVisitNeedsReason(breakdown, { blank });
  // The text of what stands in the way, or nothing. It softens the confirm button, describes it to
  // screen readers, decides what a press does and fills the banner.
  const block = endVisitConfirmBlock(needsReason, reason);
  // Takes cents. The default covers a missing breakdown, so money(undefined) prints a zero amount
  // in the visit's currency.
  const money = (cents = 0) => formatCurrency(cents, currencyCode);
  const { fulfilledCount = 0, activityCount = 0 } = breakdown ?? {};
  // Used only when no manager is forcing the end; a forced end has its own title even if the visit
  // is blank.
  const ownTitle = blank ? END_VISIT_BLANK_TITLE : END_VISIT_TITLE;

  // The confirm button stays pressable while blocked, because that press is what brings up the
  // explanation; a disabled button would leave the rep guessing. Once a reason lifts the block,
  // the banner goes and the next press confirms.
  return (
    <Sheet
      visible
      title={forceClose ? END_VISIT_FORCE_TITLE : ownTitle}
      subtitle={`Duration ${durationLabel}`}
      busy={ending}
      onClose={onCancel}
      footer={
        <>
          <Button title="Stay" variant="secondary" size="lg" disabled={ending} onPress={onCancel} />
          <Button
            title={forceClose ? 'Force end' : END_VISIT_CONFIRM_LABEL}
            variant={block && !ending ? 'dangerSoft' : 'danger'}
            size="lg"
            loading={ending}
            aria-description={block ?? undefined}
            onPress={() => (block ? setTried(true) : onConfirm(needsReason ? reason : null))}
          />
        </>
      }
    >
      <Stack>
        {begunElsewhere && (
          <Banner tone="warning">
            This visit was begun on another phone, and this one knows of no work there. If you sold or did something on
            that phone, choose “{UNPRODUCTIVE_REASON_LABELS.other}”. It counts once that phone has sent it.
          </Banner>
        )}
        {blank && (
          <Banner>
            This visit has no work. Ending it discards the visit — no duration, GPS visit, or productivity row.{' '}
            {DUTY_DAY_COPY.startDayStays}
          </Banner>
        )}
        {forceClose && (
          <Banner tone="warning">
            This is {forceClose.agentName?.trim() || 'a Sales Rep'}'s visit
            {forceClose.customerName && ` at ${forceClose.customerName}`}. Ending it closes their visit.
          </Banner>
        )}
        <KeyValueList
          items={[
            { label: 'Booked', value: money(breakdown?.bookedCents) },
            { label: 'Fulfilled', value: counted(fulfilledCount, 'ticket') },
            { label: 'Collected', value: money(breakdown?.collectedCents) },
            { label: 'Van sale', value: money(breakdown?.vanSaleCents) },
            activityCount > 0 && { label: 'Activities', value: `${activityCount} recorded` },
            breakdown?.chequeRecorded && { label: 'Cheque', value: 'recorded' },
          ]}
        />
        {needsReason && (
          <>
            {onDiscard && (
              <Button
                title="Begun by mistake? Discard this visit"
                variant="ghost"
                disabled={ending}
                onPress={onDiscard}
              />
            )}
            <Text weight="bold">{REASON_LABEL}</Text>
            <Choices<UnproductiveReason>
              label={REASON_LABEL}
              options={REASONS}
              value={reason}
              onChange={setReason}
              disabled={ending}
            />
            {tried && block && (
              <div ref={reveal}>
                <Banner tone="danger">{block}</Banner>
              </div>
            )}
          </>
        )}
      </Stack>
    </Sheet>
  );
}
