/*
 * Draws one editable line of a transfer: the product, its quantity in one or more packs, and the
 * balances before and after at both ends. The line belongs to the parent; each edit goes up as a
 * new line object and comes back through the props. Only the unit in the field and the open sheet
 * are kept locally. The preview is handed in too, since it depends on more than this one line.
 */
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { counted } from '#lib/quantity.ts';
import { type BayloftProduct, byId, productUoms, uomById } from '#services/bayloft/model.ts';
import {
  emptyQtyByUom,
  inKnownPacks,
  packCount,
  primaryReceiveUom,
  type QtyByUom,
} from '#services/bayloft/pack-quantities.ts';
import {
  applyTransferProduct,
  type BayloftTransferLine,
  offeredUom,
  type TransferBalancePreview,
  transferCompactDelta,
  transferOnHandBadge,
  transferProductOf,
  transferQtyError,
} from '#services/bayloft/transfer-lines.ts';
import { Icon, LinkButton, ListRow, type Option, Pressable, Row, Sheet, Text } from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { GoodsLine } from '../kit/line-sheet.tsx';
import packStyles from '../kit/packs.module.css';
import { PackError, UomPackModal } from '../kit/packs.tsx';
import { QtyInput } from '../kit/qty-input.tsx';
import styles from './transfer.module.css';

interface QuantityProps {
  product: BayloftProduct;
  /**
   * Counts by unit id. A missing id reads as 0, so a product can be counted in several packs at
   * once.
   */
  qtyByUom: QtyByUom;
  /**
   * Counted from 1, for the spoken label of the field.
   */
  row: number;
  /** At the source. */
  onHand: number;
  onChange(qtyByUom: QtyByUom): void;
}

/**
 * The rest object keeps product, counts and handler together, so they can be passed on as one to
 * the error text and the pack sheet.
 */
function TransferQuantity({ row, onHand, ...quantity }: QuantityProps) {
  const { product, qtyByUom, onChange } = quantity;
  const units = productUoms(product);
  const isCounted = ({ id }: { id: string }) => (qtyByUom[id] ?? 0) > 0;
  // Wraps the quantity field, so the input can be found and focused after a unit is chosen.
  const box = useRef<HTMLDivElement>(null);
  // A kept paper comes back with the pack that was counted, not with an empty field.
  const [unitId, setUnitId] = useState(() => [primaryReceiveUom(product), ...units].find(isCounted)?.id);
  // The fallback applies when nothing was counted yet or the kept id is unknown to the product. It
  // takes the stock at the source into account, so the offered unit can change with the source
  // until one is fixed by typing or choosing.
  const unit = uomById(product, unitId) ?? offeredUom(product, onHand);
  // One state for both sheets, so they cannot be open together; undefined means both are closed.
  const [open, setOpen] = useState<'units' | 'packs'>();
  const close = () => setOpen(undefined);

  function type(count: number): void {
    // Fixes the unit now in the field. Otherwise a change of source could offer another unit, and
    // the number just typed would sit in a pack the field no longer shows.
    setUnitId(unit.id);
    // Replaces the count of this unit and keeps the other known packs: with 2 boxes and 3 pieces,
    // typing 5 for boxes gives 5 boxes and 3 pieces.
    onChange({ ...inKnownPacks(product, qtyByUom), [unit.id]: count });
  }

  /** The number goes along, unless the other pack has one of its own. */
  function chooseUnit(id: string): void {
    // Makes React apply the new unit and close the sheet before the next statement, so the focus
    // call below meets the updated page and not the one from before the choice.
    flushSync(() => {
      const { [unit.id]: typed = 0, [id]: known = 0 } = qtyByUom;
      // The number moves as it stands, without conversion: 4 boxes become 4 pieces, and boxes go
      // to 0. If pieces already held 2, both counts stay, and the 4 boxes are then reported as
      // another pack. Choosing the current unit again changes nothing.
      if (id !== unit.id && !known) onChange({ ...qtyByUom, [unit.id]: 0, [id]: typed || 0 });
      setUnitId(id);
      close();
    });
    // The count comes next.
    box.current?.querySelector('input')?.focus();
  }

  // Other than the one in the field: they go too, and must not be hidden.
  const others = units.filter((each) => each !== unit && isCounted(each)).length;
  // One error serves the field's invalid mark, the text below it and the pack sheet, so they
  // cannot disagree.
  const packs = { ...quantity, error: transferQtyError(product, qtyByUom) };
  return (
    <>
      <div ref={box} className={packStyles.box}>
        <QtyInput
          accessibilityLabel={`Transfer qty row ${row}`}
          blankWhenZero
          fractional={unit.isFractional}
          invalid={Boolean(packs.error)}
          value={packCount(qtyByUom, unit.id)}
          onChange={type}
        />
        <Pressable
          className={styles.unit}
          aria-label="Pack Unit"
          aria-description={unit.label}
          onPress={() => setOpen('units')}
        >
          <span className="clip">{unit.label}</span>
          <Icon name="chevron-down" size={16} />
        </Pressable>
      </div>
      <PackError {...packs} />
      {units.length > 1 && (
        <Row justify="flex-end">
          <LinkButton aria-label="Quantity to Transfer more pack sizes" onPress={() => setOpen('packs')}>
            <Text variant="sm">{others > 0 ? `+${counted(others, 'other pack')}` : 'More packs'}</Text>
          </LinkButton>
        </Row>
      )}
      <Sheet visible={open === 'units'} title="Select packaging unit" onClose={close}>
        <div>
          {units.map(({ id, label, factor }) => (
            <ListRow
              key={id}
              title={label}
              value={`×${factor}`}
              selected={id === unit.id}
              onPress={() => chooseUnit(id)}
            />
          ))}
        </div>
      </Sheet>
      <UomPackModal
        {...packs}
        visible={open === 'packs'}
        onClose={close}
        onClear={() => onChange(emptyQtyByUom(product))}
      />
    </>
  );
}

interface GlanceProps {
  product: BayloftProduct;
  preview: TransferBalancePreview;
  typed: QtyByUom;
}

/**
 * Screen readers get one full sentence, while the two visible figures are hidden from them to
 * avoid reading the numbers twice. The shortage text is not part of that sentence and so stays
 * readable.
 */
function BalanceGlance({ product, preview, typed }: GlanceProps) {
  const { source, dest } = transferCompactDelta(product, preview, typed);
  return (
    <p className={styles.glance}>
      <span className="sr">{`Now to after ${source}, then ${dest}.`}</span>
      <Text aria-hidden tone={preview.short ? 'warning' : 'strong'}>
        <Icon name="remove-circle" size={16} />
        {source}
      </Text>
      <Text aria-hidden tone="primary">
        <Icon name="add-circle" size={16} />
        {dest}
      </Text>
      {preview.short && (
        <Text tone="warning" weight="semiBold">
          Not enough in source
        </Text>
      )}
    </p>
  );
}

interface TransferLineCardProps {
  line: BayloftTransferLine;
  index: number;
  catalog: readonly Option[];
  /**
   * Worked out by the parent with all lines at hand, so two lines of the same product get the same
   * figures.
   */
  preview: TransferBalancePreview;
  onChange(line: BayloftTransferLine): void;
  onRemove(): void;
}

export function TransferLineCard({ line, index, catalog, preview, onChange, onRemove }: TransferLineCardProps) {
  const { products } = useBayloft();
  // Undefined until the line has a product that can be found; quantity, on-hand figure and
  // balances are left out until then.
  const product = transferProductOf(line, products);
  // The quantity is keyed by product id, so picking another product mounts it afresh. Without the
  // key, the unit fixed for the old product would stay in state. The row number is the index plus
  // one.
  return (
    <GoodsLine
      index={index}
      product={product}
      catalog={catalog}
      onRemove={onRemove}
      line={line}
      placeholder="Select product"
      onPickProduct={(id) => onChange(applyTransferProduct(line, byId(products, id)))}
      quantity={
        product && (
          <TransferQuantity
            key={product.id}
            product={product}
            row={index + 1}
            onHand={preview.fromCurrent}
            qtyByUom={line.qtyByUom}
            onChange={(qtyByUom) => onChange({ ...line, qtyByUom })}
          />
        )
      }
      figure={
        product && (
          <Text variant="sm" tone={preview.short ? 'warning' : 'muted'}>
            {transferOnHandBadge(product, preview.fromCurrent)}
          </Text>
        )
      }
    >
      {product && <BalanceGlance product={product} preview={preview} typed={line.qtyByUom} />}
    </GoodsLine>
  );
}
