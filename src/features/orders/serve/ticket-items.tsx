/*
 * Lists a ticket's goods and confirms what is supplied. Until the supply is decided, quantities
 * come from the shared drafts and can be changed; afterwards they come from the ticket's own
 * record and are only shown. The list and the buttons both build their quantities through
 * overridesOf, so what is displayed and what is sent rest on the same source.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { suppliedLineCents } from '#lib/trade/orders/short-supply.ts';
import { firstText } from '#lib/values.ts';
import { readOwnVan } from '#services/sales/fulfillment/tickets/own-van.ts';
import type { FulfilmentTicket } from '#services/sales/fulfillment/tickets/types.ts';
import { Button, Card, Checkbox, Icon, Row, Section, Segmented, Stack, Text } from '#ui/index.ts';
import styles from '../queue.module.css';
import { isShortOf, type SupplyDrafts, SupplyLine } from '../supply-line.tsx';
import { effectiveFulfilQty, isPartialFulfilment, orderedLineQty } from './line-supply.ts';
import { actionOf } from './ticket-words.ts';
import type { ServeQueue } from './use-serve-queue.ts';
import type { TicketCommands } from './use-ticket-commands.ts';

interface GoodsProps {
  ticket: FulfilmentTicket;
  drafts: SupplyDrafts;
  commands: TicketCommands;
}

/** An order's supply is decided once; after that its recorded quantities stand, a zero too. */
const isUndecided = (ticket: FulfilmentTicket): boolean =>
  Boolean(actionOf(ticket, 'confirm_goods')) && ticket.lines.every((line) => line.fulfilledSelectedQuantity === null);

/** Such as without the right to fulfil; the ticket says why. */
const isBlocked = (ticket: FulfilmentTicket): boolean => Boolean(actionOf(ticket, 'confirm_goods')?.blocked);

/**
 * A line without a draft or a record gets undefined, which effectiveFulfilQty reads as the full
 * order. A drafted or recorded 0 is passed on as 0: for an order of 4 with a draft of 0, nothing
 * is supplied and the line is short.
 */
const overridesOf = (ticket: FulfilmentTicket, drafts: SupplyDrafts) =>
  Object.fromEntries(
    ticket.lines.map(({ id, fulfilledSelectedQuantity: recorded }) => [
      id,
      isUndecided(ticket) ? drafts.of(ticket.id, id).quantity : (recorded ?? undefined),
    ]),
  );

export function TicketItems({
  ticket,
  drafts,
  commands,
  queue,
  currency,
}: GoodsProps & { queue: ServeQueue; currency: string }) {
  const overrides = overridesOf(ticket, drafts);
  // Also passed on as zeroMeansUnset, so a recorded zero is taken at its word once the supply is
  // decided.
  const isOpen = isUndecided(ticket);
  return (
    <Section
      title="Items"
      action={
        <Text variant="sm" tone="muted">
          {counted(ticket.lines.length, 'line')}
        </Text>
      }
    >
      <Card>
        {ticket.lines.map((line) => {
          // The ordered amount is the yardstick for the row: it is shown as such and decides
          // whether the supplied amount is short.
          const [name, ordered] = [line.name ?? 'Item', orderedLineQty(line)];
          const supplied = effectiveFulfilQty(line, overrides[line.id], isOpen);
          const isShort = isShortOf(supplied, ordered);
          // The tick is a picking aid kept by the queue. It does not enter the quantities, so
          // ticking or unticking a line does not make it short.
          const tick = (
            <Checkbox
              aria-label={`Picked ${name}`}
              disabled={isBlocked(ticket)}
              checked={queue.lineTicks(ticket).includes(line.id)}
              onChange={() => queue.toggleLine(ticket, line)}
            />
          );
          const mark = isShort ? (
            <Icon name="alert-circle" color="var(--warning)" label="Short" />
          ) : (
            <Icon name="checkmark-circle" color="var(--success)" label="Picked" />
          );
          // One row serves both states. While open it has a tick, the drafted reason and a change
          // handler; once decided it has a short or picked mark, the supplied amount and no
          // handler.
          return (
            <SupplyLine
              key={line.id}
              name={name}
              ordered={ordered}
              supplied={supplied}
              leading={isOpen ? tick : mark}
              about={`Ordered ${countText({ quantity: ordered, unit: line.unitName ?? '' })} × ${formatCurrency(line.unitPriceCents, currency)}`}
              reason={isOpen ? drafts.of(ticket.id, line.id).reason : `${supplied} supplied`}
              outcome={formatCurrency(suppliedLineCents(line), currency)}
              disabled={commands.busy || isBlocked(ticket)}
              onChange={isOpen ? (changes) => drafts.change(ticket.id, line.id, changes) : undefined}
            />
          );
        })}
      </Card>
    </Section>
  );
}

const FLOOR = 'floor';

/** For whoever has a van: what leaves the wrong record is missed at the next count. */
function useGoodsFrom(ticket: FulfilmentTicket, { viewer }: ServeQueue) {
  const [from, setFrom] = useState(FLOOR);
  const { data: van } = useLocalQuery((db) => readOwnVan(ticket, viewer.userId, db), [ticket, viewer.userId]);
  // The choice counts only while the van still holds everything. If its stock drops after it was
  // picked, vanId becomes undefined and the control shows the shop floor again, without resetting
  // `from`.
  const vanId = van?.holdsAll && from === van.id ? van.id : undefined;
  // Without a van, or when the goods are not of the deferred kind, there is nothing to choose and
  // the buttons stand alone.
  const choice = van && ticket.goods.kind === 'deferred' && (
    <Segmented
      fullWidth
      label="Goods from"
      options={[
        { id: FLOOR, label: 'Shop floor' },
        { id: van.id, label: van.name, disabled: !van.holdsAll },
      ]}
      value={vanId ?? FLOOR}
      onChange={setFrom}
    />
  );
  return { vanId, choice };
}

/**
 * Exactly one of the two buttons is usable at a time, unless both are disabled by a running
 * command or a block. A single short line switches from "Got everything" to "Can't supply some".
 */
export function GoodsButtons({ ticket, drafts, queue, commands: { run, busy } }: GoodsProps & { queue: ServeQueue }) {
  const { vanId, choice } = useGoodsFrom(ticket, queue);
  const disabled = busy || isBlocked(ticket);
  const overrides = overridesOf(ticket, drafts);
  const isShort = isPartialFulfilment(ticket.lines, overrides);
  // Every line is included, full ones too, and one without a reason gets 'unavailable'. The list
  // is sent only with a short supply; a full confirmation carries no lines.
  const lines = ticket.lines.map((line) => ({
    itemId: line.id,
    fulfilledSelectedQuantity: effectiveFulfilQty(line, overrides[line.id]),
    shortReason: firstText(drafts.of(ticket.id, line.id).reason) ?? 'unavailable',
  }));
  const buttons = (
    <Row gap="sm" grow className={styles.even}>
      <Button
        size="lg"
        title="Can't supply some"
        variant="outline"
        disabled={disabled || !isShort}
        onPress={() => run({ type: 'confirm_goods', lines, vanId })}
      />
      <Button
        size="lg"
        title="Got everything"
        disabled={disabled || isShort}
        onPress={() => run({ type: 'confirm_goods', vanId })}
      />
    </Row>
  );

  if (!choice) return buttons;
  return (
    <Stack gap="sm">
      {choice}
      {buttons}
    </Stack>
  );
}
