/*
 * Lets a packer tick off the goods of one packing page, set a delivery day and complete the page.
 * Ticks are written to the shared packing store and come back through the queue's `checklist`,
 * from which the progress is worked out. Submitting gathers the short-pick lines of the eligible
 * orders, hands them to the queue with the day, and then tells the parent which page comes next.
 * Only eligible orders can be completed; without any, the page is there to read.
 */
import * as v from 'valibot';
import { businessDateInTimezone } from '#lib/calendar/index.ts';
import { phoneText } from '#lib/phone.ts';
import { counted } from '#lib/quantity.ts';
import { nowMs } from '#lib/time.ts';
import { dotted } from '#lib/values.ts';
import { confirm } from '#platform/alerts.ts';
import { NO_FULFIL_PERMISSION_MESSAGE } from '#services/sales/fulfillment/delivery/delivery.ts';
import {
  findNextIncompletePageId,
  getPackingChecklistKey,
  getPackingPageProgress,
  type PackingPage,
} from '#services/sales/fulfillment/packing/pages.ts';
import {
  Banner,
  Button,
  Card,
  Checkbox,
  DatePickerField,
  DetailPane,
  IconButton,
  LinkButton,
  ProgressBar,
  Row,
  Section,
  Stack,
  Text,
  useForm,
} from '#ui/index.ts';
import { deliveryDaySchema, proposedDay } from '../delivery-day.ts';
import styles from '../queue.module.css';
import { DetailHeading, StepFooter } from '../queue-frame.tsx';
import { PackingOrderCard, shortPickLinesOf } from './packing-order-card.tsx';
import { setTicks } from './packing-store.ts';
import type { PackingQueue } from './use-packing-queue.ts';

interface PackingDetailBodyProps {
  page: PackingPage;
  queue: PackingQueue;
  onDismiss?(): void;
  onNavigatePage(pageId: string): void;
  /**
   * Called only after a successful completion; null means that no page follows.
   */
  onCompleted(nextPageId: string | null): void;
}

/** Give it the page's id as its key: the date belongs to one page. */
export function PackingDetailBody({ page, queue, onDismiss, onNavigatePage, onCompleted }: PackingDetailBodyProps) {
  const { checklist, timeZone, canFulfil } = queue;
  // When this is empty, the footer, the progress bar and the tick-all link disappear and the
  // checkboxes are disabled.
  const eligible = queue.getEligibleOrders(page);
  // `packed < total` picks both the wording and the effect of the link above the list: at 3 of 5
  // it ticks everything, at 5 of 5 it clears everything.
  const { packed, total, ready } = getPackingPageProgress(page, checklist);
  const nextId = findNextIncompletePageId(queue.pages, page.id);
  // Today by the queue's time zone, not the device's. The schema and the date picker share it, so
  // both work from the same day.
  const today = businessDateInTimezone(nowMs(), timeZone);

  const form = useForm({
    initial: { day: proposedDay(eligible, timeZone) },
    schema: v.object({ day: deliveryDaySchema(today) }),
    // Missing ticks do not block completion; they only add a question, and declining it leaves the
    // page as it was.
    async onSubmit({ day }) {
      const question = `${packed} of ${counted(total, 'line')} ticked. The goods leave stock as the orders show them.`;
      if (!ready && !(await confirm('Not everything is ticked', question, { confirmText: 'Complete anyway' }))) return;
      // Keyed by order id and read from the drafts at the moment of submitting, so quantities
      // changed after the form was opened are included.
      const lines = Object.fromEntries(eligible.map((order) => [order.id, shortPickLinesOf(order, queue.drafts)]));
      // A result without a value means that the page was not completed, and the pane then stays
      // where it is.
      const done = await queue.completePage(page, day, lines);
      if (done) onCompleted(done.nextPageId);
    },
  });
  // Also true while a short pick is being saved for some order, or without the permission, so the
  // page cannot be completed at the same time. The button's spinner follows `form.busy` alone and
  // does not turn in those cases.
  const busy = form.busy || queue.shortPickingOrderId !== null || !canFulfil;

  const header = (
    <DetailHeading
      title={page.customer}
      subtitle={dotted(page.institution, phoneText(page.customerPhone), counted(page.orders.length, 'order'))}
      backLabel="Back to queue"
      onBack={onDismiss}
    >
      <IconButton icon="print-outline" label="Print packing sheet" onPress={() => queue.printPackingSheet(page)} />
      {nextId && <IconButton icon="arrow-forward" label="Next packing list" onPress={() => onNavigatePage(nextId)} />}
    </DetailHeading>
  );
  // Completion applies to the eligible orders, so with none there is no day to propose and nothing
  // to submit.
  const footer = eligible.length > 0 && (
    <StepFooter>
      <Row gap="sm" align="end" grow className={styles.even}>
        <DatePickerField label="Proposed delivery" min={today} {...form.field('day')} />
        <Button size="next" title="Complete page" loading={form.busy} disabled={busy} onPress={form.submit} />
      </Row>
    </StepFooter>
  );

  return (
    <DetailPane header={header} footer={footer}>
      {!canFulfil && <Banner tone="warning">{NO_FULFIL_PERMISSION_MESSAGE}</Banner>}
      <Section
        title={eligible.length > 0 ? `Checklist · ${packed}/${total}` : 'Goods'}
        action={
          eligible.length > 0 && (
            <LinkButton onPress={() => setTicks(page, page.aggregatedItems, packed < total)}>
              {packed < total ? 'Tick all' : 'Clear'}
            </LinkButton>
          )
        }
      >
        <Card>
          {eligible.length > 0 && <ProgressBar label="Lines packed" value={packed} max={total || 1} />}
          {page.aggregatedItems.map((item) => {
            // The page's id is part of the key, so the same goods on two pages are ticked
            // separately. A key not yet in the checklist counts as unticked.
            const key = getPackingChecklistKey(page.id, item.key);
            return (
              <Row key={key} gap="md" align="center" className={styles.line}>
                <div className={styles.words}>
                  <Checkbox
                    label={item.productName}
                    hint={item.orderCount > 1 && counted(item.orderCount, 'order')}
                    checked={checklist[key] === true}
                    disabled={eligible.length === 0}
                    onChange={(ticked) => setTicks(page, [item], ticked)}
                  />
                </div>
                <Text numeric variant="lg" weight="bold">
                  {item.packs}
                </Text>
              </Row>
            );
          })}
        </Card>
      </Section>
      <Section title="Orders">
        <Stack gap="md">
          {page.orders.map((order) => (
            <PackingOrderCard
              key={order.id}
              order={order}
              queue={queue}
              busy={busy}
              isEligible={eligible.includes(order)}
            />
          ))}
        </Stack>
      </Section>
    </DetailPane>
  );
}
