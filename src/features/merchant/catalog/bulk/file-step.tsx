/*
 * Gets a product list from a CSV file, or sends the merchant on to type the products in. A picked
 * file is read as text and sniffed for its columns, and goes to the parent only when both work;
 * otherwise the reason is shown at the file field. A shelf label can also be chosen here if the
 * outlet has some to offer.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { errorMessage } from '#lib/values.ts';
import { downloadTextFileInBrowser } from '#platform/download.ts';
import { type BulkCsvSniff, getBulkImportTemplate, sniffBulkProductsCsv } from '#services/catalog/bulk/parse.ts';
import { getBulkImportPickerTypes, MAX_BULK_FILE_BYTES, readBulkFileText } from '#services/catalog/bulk/read-file.ts';
import { getOfferedCategories } from '#services/catalog/category-service.ts';
import { Button, FileField, Placeholder, Row, SelectField, useAction } from '#ui/index.ts';

export interface PickedList {
  name: string;
  text: string;
  sniff: BulkCsvSniff;
}

const platform = /android/i.test(navigator.userAgent)
  ? 'android'
  : /iphone|ipad/i.test(navigator.userAgent)
    ? 'ios'
    : 'web';
/**
 * May be something other than an array, in which case the file field gets no accept filter at all.
 */
const types = getBulkImportPickerTypes(platform);

/**
 * Stands for null in the select, whose options need an id. It is turned back into null before it
 * reaches the parent.
 */
const NO_LABEL = 'none';

interface FileStepProps {
  storeId: string | null;
  fileName?: string;
  shelfLabelId: string | null;
  onShelfLabel(id: string | null): void;
  onList(list: PickedList): void;
  onTypeIn(): void;
}

export function FileStep({ storeId, fileName, shelfLabelId, onShelfLabel, onList, onTypeIn }: FileStepProps) {
  const [error, setError] = useState<string>();
  // Without an outlet the list is empty, which hides the label field instead of failing.
  const labels = useLocalQuery(async (db) => (storeId ? getOfferedCategories(storeId, undefined, db) : []), [storeId]);

  // Only the first file is used; the type promises that there is at least one.
  const read = useAction(async ([file]: [File, ...File[]]) => {
    try {
      // One byte more than is allowed is enough to refuse it.
      const text = readBulkFileText(new Uint8Array(await file.slice(0, MAX_BULK_FILE_BYTES + 1).arrayBuffer()));
      const sniff = sniffBulkProductsCsv(text);
      // Refusals come in two ways: the sniff returns its error as a value, while whatever is
      // thrown on the way lands in the catch. Both end in the same message field.
      if ('error' in sniff) return setError(sniff.error);
      onList({ name: file.name, text, sniff });
    } catch (failure) {
      setError(errorMessage(failure, 'Could not read that file.'));
    }
  });

  // Waits for the first load only. A later reload keeps the form in place, since the old labels
  // are still there.
  if (labels.loading && !labels.data) return <Placeholder of="form" />;
  return (
    <>
      {Boolean(labels.data?.length) && (
        <SelectField
          label="Shelf label for these products"
          options={[
            { id: NO_LABEL, label: 'As in the file, or none' },
            ...(labels.data ?? []).map(({ id, name }) => ({ id, label: name })),
          ]}
          value={shelfLabelId ?? NO_LABEL}
          onChange={(id) => onShelfLabel(id === NO_LABEL ? null : id)}
        />
      )}
      <FileField
        label="Product list"
        hint="A CSV file from any spreadsheet, with a name and a price for each product."
        accept={Array.isArray(types) ? types.join(',') : undefined}
        fileName={fileName}
        error={error}
        busy={read.busy}
        onPick={read.run}
      />
      <Row wrap>
        <Button
          variant="secondary"
          icon="download-outline"
          title="Download template"
          onPress={() => downloadTextFileInBrowser('products-template.csv', getBulkImportTemplate())}
        />
        <Button variant="secondary" icon="create-outline" title="Type them in" onPress={onTypeIn} />
      </Row>
    </>
  );
}
