/*
 * Draws the cards on which somebody decides what happens to a change or payment that sync could
 * not settle. ReviewCards picks the kind of card by whether the item carries an orphan payment.
 * Both kinds turn their choices into offers, each with its own permission and its own work, and
 * leave the drawing to Decision. A press there goes through askThenAct, which gets the offer as
 * the question and its work as the deed. The cards keep no state of their own beyond the busy flag
 * of useAction.
 */
import type { ReactNode } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { formatRecentTime } from '#lib/calendar/index.ts';
import { dotted } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import { isForbidden } from '#services/outbox/rules.ts';
import { countChanges } from '#services/sync/health/queue-kind.ts';
import { entityTypeLabel, type SyncReviewChoice } from '#services/sync/review/explain.ts';
import { canDecideOrphanPayment, resolveOrphanPayment } from '#services/sync/review/orphan-payment.ts';
import { type OrphanPaymentDetails, orphanPaymentCard } from '#services/sync/review/orphan-payment-card.ts';
import { countSendable, type ReviewCard, sendAllAgain } from '#services/sync/review/review-cards.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Avatar,
  Button,
  Card,
  Grid,
  IconDisc,
  type IconName,
  Pressable,
  Row,
  Stack,
  showInfoToast,
  Text,
  useAction,
} from '#ui/index.ts';
import { act, askThenAct, decideCard, type Question } from './decide.ts';
import styles from './sync.module.css';
import { useDecider, useSyncAccess } from './use-sync-access.ts';

/**
 * One choice on a card. It extends Question so that the whole offer can be handed to askThenAct
 * without being repacked.
 */
interface Offer extends Question {
  label: string;
  hint: string;
  value?: string | null;
  allowed: boolean;
  /**
   * Passed on as a bare function, detached from its offer, so an implementation must not rely on
   * `this`.
   */
  work(): unknown;
}

/**
 * Partial, because entity types come as plain strings: one that is not listed yields undefined and
 * Decision falls back to a general icon. Customers need no entry, since they get an avatar.
 */
const ICONS: Partial<Record<string, IconName>> = {
  transactions: 'receipt-outline',
  orders: 'bag-check-outline',
  products: 'pricetag-outline',
  inventory: 'cube-outline',
  inventory_adjustments: 'cube-outline',
  agent_visits: 'location-outline',
  credit_transactions: 'cash-outline',
  payment_allocations: 'cash-outline',
};

interface DecisionProps {
  entityType: string;
  title: string;
  /**
   * Parts of the muted line under the title. A null stands for a part that this card doesn't have.
   */
  about: (string | null)[];
  /**
   * Labels double as React keys, so no two offers of one card may share a label.
   */
  offers: Offer[];
  /** Shown when one of the offers is not this user's to take. */
  notAllowed: string;
  children: ReactNode;
}

function Decision({ entityType, title, about, offers, notAllowed, children }: DecisionProps) {
  // One action serves all offers of the card, so while one is being asked about or carried out,
  // every button is marked as busy.
  const { run, busy } = useAction((offer: Offer) => askThenAct(offer, offer.work));
  return (
    <Card>
      <Stack role="group" aria-label={title}>
        <Row gap="md">
          {entityType === 'customers' ? (
            <Avatar name={title} size={36} />
          ) : (
            <IconDisc icon={ICONS[entityType] ?? 'git-compare-outline'} />
          )}
          <div className={styles.grow}>
            <Text as="h2" weight="semiBold" lines={2}>
              {title}
            </Text>
            <Text as="p" variant="sm" tone="muted">
              {dotted(...about)}
            </Text>
          </div>
        </Row>
        <div className={styles.prose}>{children}</div>
        <Grid min={240}>
          {offers.map((offer) => (
            <Pressable
              key={offer.label}
              className={styles.choice}
              disabled={!offer.allowed}
              aria-disabled={busy}
              onPress={() => run(offer)}
            >
              {offer.value && (
                <Text variant="lg" weight="bold" numeric lines={2}>
                  {offer.value}
                </Text>
              )}
              <Text weight="semiBold">{offer.label}</Text>
              <Text variant="sm" tone="neutral">
                {offer.hint}
              </Text>
            </Pressable>
          ))}
        </Grid>
        {offers.some((offer) => !offer.allowed) && (
          <Text as="p" variant="sm" tone="muted">
            {notAllowed}
          </Text>
        )}
      </Stack>
    </Card>
  );
}

/**
 * Builds the offers from ready-made texts. Permission depends on the role alone, so the choices
 * are open or closed together, and Decision adds the notAllowed line when they are closed.
 */
function OrphanPaymentCard({ id, payment }: { id: string; payment: OrphanPaymentDetails }) {
  const { role } = usePermission();
  const userId = useAuthStore((state) => state.user?.id);
  const card = orphanPaymentCard(payment);
  const offers = card.choices.map((choice): Offer => {
    // Any choice other than keep_as_credit takes the tryAgain texts, so a third kind of choice
    // would need its own branch here.
    const texts = choice === 'keep_as_credit' ? card.keepAsCredit : card.tryAgain;
    async function work() {
      // A falsy result means that the payment had already been settled elsewhere. The user is told
      // so, and it is not treated as an error.
      if (!(await resolveOrphanPayment(id, choice, { role, userId }))) showInfoToast('This was already decided.');
    }
    // The label is used again as the confirming action, so the button and the question name the
    // deed in the same words.
    return { ...texts, confirmAction: texts.label, allowed: canDecideOrphanPayment(role), work };
  });
  return (
    <Decision
      entityType="payment_allocations"
      title={card.title}
      about={['Payment']}
      offers={offers}
      notAllowed={card.notAllowed}
    >
      {card.body}
    </Decision>
  );
}

/**
 * Shows one queued change. The explanation supplies the words and the choices, and the queue item
 * fills in the type, the time and, where needed, a better title.
 */
function ChangeCard({ card }: { card: ReviewCard }) {
  const { canManageQueue } = useSyncAccess();
  const { item, explanation } = card;
  const { kind, title, subtitle, whatHappened, details, choices } = explanation;
  // Giving up what exists nowhere else is a discard, and so is forgetting money. What nobody took is merely undone.
  const mayChoose = ({ id, isUndo }: SyncReviewChoice) =>
    isUndo ? isForbidden(item.lastError) : id !== 'dont_send' && !(kind === 'paid_twice' && id === 'keep_server');
  // Whoever manages the queue may take every offer; for others mayChoose decides one by one. On a
  // paid_twice card, for example, keep_server is closed to them while other choices stay open,
  // except dont_send and an undo whose last error isn't a forbidden one.
  const offers = choices.map((choice) => ({
    ...choice,
    destructive: choice.id === 'dont_send',
    allowed: canManageQueue || mayChoose(choice),
    // Only the id of the choice is passed on, together with the card, so decideCard must work out
    // from these two what is to be done.
    work: () => decideCard(card, choice.id),
  }));
  // A change that belongs to a sale is shown as the sale, in icon and in label, whichever table
  // its own record is in.
  const entityType = item.saleId ? 'transactions' : item.entityType;
  // A sale has no name, and some records carry only an id: the upload's summary says which one it is.
  const unnamed =
    title.startsWith('This ') || title.endsWith('…') || title.startsWith(`${item.entityType} `)
      ? item.summary
      : undefined;
  // The moment of the conflict tells more than the last update, which is used only when no
  // conflict time was recorded.
  const time = formatRecentTime(item.lastConflictAt ?? item.updatedAt);
  return (
    <Decision
      entityType={entityType}
      title={unnamed?.title ?? title}
      about={[entityTypeLabel(entityType), subtitle ?? unnamed?.detail ?? null, time]}
      offers={offers}
      notAllowed="An owner or manager can stop this from being sent."
    >
      <p>{whatHappened}</p>
      {details && (
        <Text as="p" tone="neutral">
          {details}
        </Text>
      )}
      {explanation.kind === 'code_taken' && (
        <Row style={{ marginTop: 12 }}>
          <Button
            size="sm"
            variant="secondary"
            title="Open the product"
            onPress={() => router.push({ pathname: '/product/[id]', params: { id: item.entityId } })}
          />
        </Row>
      )}
    </Decision>
  );
}

/**
 * Sends every sendable card in one go. The decider goes along, so the work is done in the name of
 * the same user for whom the access was worked out.
 */
function SendAllAgain({ count }: { count: number }) {
  const decider = useDecider();
  const { run, busy } = useAction(() => act(() => sendAllAgain(decider)));
  return (
    <Row>
      <Button icon="refresh-outline" title="Send all again" loading={busy} onPress={run} />
      <Text tone="muted">{countChanges(count, 'can be sent again')}</Text>
    </Row>
  );
}

export function ReviewCards({ cards }: { cards: ReviewCard[] }) {
  // Counts only the cards that can be sent again, so it may be lower than the number of cards.
  // With 5 cards of which 2 are sendable the button appears and says 2; with 1 sendable it is left
  // out.
  const sendable = countSendable(cards);
  return (
    <>
      {sendable > 1 && <SendAllAgain count={sendable} />}
      {cards.map((card) =>
        card.item.orphanPayment ? (
          <OrphanPaymentCard key={card.item.id} id={card.item.id} payment={card.item.orphanPayment} />
        ) : (
          <ChangeCard key={card.item.id} card={card} />
        ),
      )}
    </>
  );
}
