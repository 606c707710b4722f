// The lines of a delivery or a transfer. Scan, type the count, scan; or Enter on "Add line", type a name, Enter.
import {
  type CSSProperties,
  type Dispatch,
  type ReactNode,
  type SetStateAction,
  useEffect,
  useRef,
  useState,
} from 'react';
import { LineKeysContext } from '#features/bayloft/kit/qty-input.tsx';
import { BarcodeScannerModal } from '#features/catalog/scanner/barcode-scanner-modal.tsx';
import { useUSBBarcodeScanner } from '#features/till/shortcuts/use-barcode-scanner.ts';
import { findByCode } from '#lib/barcode.ts';
import { recordMeaningfulActivity } from '#services/auth/session/activity.ts';
import { type FormLine, type FormProduct, nextLineId } from '#services/warehouse/form-lines.ts';
import { Button, Card, cx, IconButton, Pressable, Row, Stack, showInfo, Text, useOnShown } from '#ui/index.ts';
import { FindItemModal } from './find-item-modal.tsx';
import styles from './lines.module.css';

interface LinesEditorProps<Line> {
  lines: readonly Line[];
  setLines: Dispatch<SetStateAction<Line[]>>;
  products: readonly FormProduct[];
  blank: Omit<Line, 'id'>;
  /** What a line takes over from its product. */
  lineOf(product: FormProduct): Promise<Partial<Line>>;
  /** The first stands over the product, the others over `cells`, with their widths. */
  captions: string[];
  /**
   * Reaches the stylesheet as the custom property `--cells`.
   */
  widths: string;
  placeholder: string;
  notFound(code: string): string;
  /**
   * `row` counts from 1. The first input it renders gets the focus when the line is filled, and
   * Enter goes through the inputs in their order.
   */
  cells(line: Line, change: (fields: Partial<Line>) => void, row: number): ReactNode;
  hintOf(line: Line): ReactNode;
  disabled: boolean;
}

/**
 * The parent holds the lines; the editor keeps only which line is being picked for, whether the
 * camera is open and which line is to get the focus. Units are fetched after a line exists, so
 * every change goes through the updater form of setLines and finds its line by id. An answer for a
 * line removed meanwhile then matches nothing, and other edits are not overwritten.
 */
export function LinesEditor<Line extends FormLine>(props: LinesEditorProps<Line>) {
  const { lines, setLines, products, disabled } = props;
  const list = useRef<HTMLUListElement>(null);
  const addButton = useRef<HTMLButtonElement>(null);
  // The line whose product is being chosen; undefined keeps the picker closed.
  const [pickingId, setPickingId] = useState<string>();
  const [scanning, setScanning] = useState(false);
  // An object and not the bare id, so that filling the same line twice still counts as a change
  // and moves the focus again.
  const [filled, setFilled] = useState<{ id: string }>();
  // Waits for the rendering, because a line just added has no input in the document before that.
  useEffect(() => {
    if (filled) list.current?.querySelector<HTMLInputElement>(`[data-line="${filled.id}"] input`)?.focus();
  }, [filled]);

  function change(id: string, fields: Partial<Line>): void {
    recordMeaningfulActivity();
    setLines((lines) => lines.map((line) => (line.id === id ? { ...line, ...fields } : line)));
  }

  // Returns the id at once, though the line itself shows only after the next rendering. A caller
  // can thus go on to fill or focus it.
  function append(fields?: Partial<FormLine>): string {
    const line = { ...props.blank, id: nextLineId(), ...fields } as Line;
    setLines((lines) => [...lines, line]);
    return line.id;
  }

  // When the units cannot be had, the user is told and onReady does not run: the line stays as it
  // is, and a scanned one keeps its product and count.
  function prepare(product: FormProduct, onReady: (fields: Partial<Line>) => void): void {
    props.lineOf(product).then(onReady, (error) => {
      console.error('[LinesEditor] Could not prepare the line', error);
      showInfo('Error', 'Failed to configure scanned product');
    });
  }

  // A choice by hand replaces whatever `lineOf` returns, even fields already typed, since they
  // belonged to the former product. Compare fillBlanks, which serves a scan.
  function pick(id: string, product: FormProduct): void {
    prepare(product, (fields) => {
      change(id, fields);
      setFilled({ id });
    });
  }

  // A pack may have got another size or cost since the lines were typed.
  useOnShown(() => {
    // Renews only the list of units; quantity, cost and chosen unit stay. If the line's unit is
    // not in the new list, the line keeps the old one: with 'bag' chosen and only 'box' returned,
    // nothing changes.
    for (const { id, product } of lines)
      if (product)
        prepare(product, ({ uomList = [] }) =>
          setLines((lines) =>
            lines.map((line) =>
              line.id === id && uomList.some((unit) => unit.uom_id === line.uomId) ? { ...line, uomList } : line,
            ),
          ),
        );
  });

  /** What was typed into the line stays. */
  function fillBlanks(line: Line, fields: Partial<Line>): Line {
    // A field counts as untouched while it is identical to the blank's. A scan sets the quantity
    // to 1, so a quantity from `lineOf` is dropped, while a cost still null is filled. A field
    // typed and then emptied again to its blank value is filled as well.
    const blanks = Object.entries(fields).filter(
      ([name]) => Reflect.get(line, name) === Reflect.get(props.blank, name),
    );
    return { ...line, ...Object.fromEntries(blanks) };
  }

  // Each scan adds a line of its own, even for a product already listed. An unknown code only
  // brings up a message.
  function onScan(code: string): void {
    const product = findByCode(products, code);
    if (!product) return void showInfo('Not Found', props.notFound(code));
    recordMeaningfulActivity();
    const id = append({ product, qty: 1 });
    // The units may have to come from the cloud. A count typed meanwhile must not land in the line above.
    setFilled({ id });
    prepare(product, (fields) =>
      setLines((lines) => lines.map((line) => (line.id === id ? fillBlanks(line, fields) : line))),
    );
  }
  // Tells the scanner hook that a code belongs to a listed product, and so not in the text field
  // that has the focus. A code that matches none, such as a waybill's, may stay there.
  const isMisplaced = (code: string) => findByCode(products, code) !== undefined;
  useUSBBarcodeScanner({ enabled: !disabled, onScan, isMisplaced });

  // Goes to the next input of the same line, and from the last one to "Add line", where another
  // Enter starts a new line. With the focus outside any line the list of inputs is empty, and the
  // button gets it too.
  function onEnter(): void {
    const inputs = [...(document.activeElement?.closest('li')?.querySelectorAll('input') ?? [])];
    const next = inputs[inputs.indexOf(document.activeElement as HTMLInputElement) + 1];
    (next ?? addButton.current)?.focus();
  }

  return (
    <Card style={{ '--cells': props.widths } as CSSProperties}>
      <Stack gap="md">
        {lines.length === 0 && (
          <Text as="p" tone="muted">
            Scan a product, or add a line.
          </Text>
        )}
        <div className={styles.lines} hidden={lines.length === 0}>
          <div className={styles.captions} aria-hidden>
            {props.captions.map((caption) => (
              <span key={caption}>{caption}</span>
            ))}
          </div>
          <LineKeysContext value={{ onScan, onEnter }}>
            <ul ref={list} aria-label="Lines">
              {lines.map((line, index) => (
                <li key={line.id} className={styles.line} data-line={line.id}>
                  <Pressable className={cx(styles.cell, styles.product)} onPress={() => setPickingId(line.id)}>
                    {line.product ? (
                      <Text weight="semiBold">{line.product.name}</Text>
                    ) : (
                      <Text tone="muted">{props.placeholder}</Text>
                    )}
                    {line.product?.sku && <small>SKU {line.product.sku}</small>}
                  </Pressable>
                  {props.cells(line, (fields) => change(line.id, fields), index + 1)}
                  <IconButton
                    icon="trash-outline"
                    label={`Remove row ${index + 1}`}
                    className={styles.remove}
                    onPress={() => setLines((lines) => lines.filter(({ id }) => id !== line.id))}
                  />
                  <p className={styles.hint}>{props.hintOf(line)}</p>
                </li>
              ))}
            </ul>
          </LineKeysContext>
        </div>
        <Row wrap>
          <Button
            ref={addButton}
            variant="secondary"
            icon="add"
            title="Add line"
            onPress={() => setPickingId(append())}
          />
          <Button variant="ghost" icon="barcode-outline" title="Scan" onPress={() => setScanning(true)} />
        </Row>
      </Stack>
      <FindItemModal
        visible={pickingId !== undefined}
        products={products}
        selectedProductId={lines.find(({ id }) => id === pickingId)?.product?.id}
        onClose={() => setPickingId(undefined)}
        onSelect={(product) => {
          setPickingId(undefined);
          // `pickingId` still holds the id here, as the setter above only affects the next
          // rendering. Closing without a choice leaves a line from "Add line" in place, without a
          // product.
          if (pickingId) pick(pickingId, product);
        }}
      />
      <BarcodeScannerModal visible={scanning} onClose={() => setScanning(false)} onScan={onScan} />
    </Card>
  );
}
