/*
 * Lets the merchant say which product field each column of the file holds. Header and sample
 * values come from the sniffed file, the choices from the mapping, which the parent owns. A change
 * sends up a whole new mapping, and the issues are worked out again from it on the next render.
 */
import { counted } from '#lib/quantity.ts';
import { BULK_PHONE_STACK_BREAK } from '#services/catalog/bulk/bulk-row.ts';
import { BULK_IMPORT_FIELDS, type BulkMapping, bulkMappingIssues } from '#services/catalog/bulk/layout.ts';
import type { BulkCsvSniff } from '#services/catalog/bulk/parse.ts';
import { Banner, Card, Grid, SelectField, Stack, Text, useMinWidth } from '#ui/index.ts';

/**
 * The const on 'skip' keeps it a literal type, so that a chosen id can go into the mapping without
 * a cast.
 */
const OPTIONS = [
  { id: 'skip' as const, label: 'Ignore' },
  ...BULK_IMPORT_FIELDS.map(({ field, label, required }) => ({
    id: field,
    label: required ? `${label} (required)` : label,
  })),
];

interface ColumnsStepProps {
  fileName: string;
  sniff: BulkCsvSniff;
  mapping: BulkMapping;
  onChange(mapping: BulkMapping): void;
}

export function ColumnsStep({ fileName, sniff, mapping, onChange }: ColumnsStepProps) {
  const perLine = useMinWidth(BULK_PHONE_STACK_BREAK) ? 2 : 1;
  const issues = bulkMappingIssues(mapping);
  return (
    <>
      <Text as="p" tone="muted">
        {fileName} has {counted(sniff.dataRowCount, 'row')}
        {sniff.headerless && ' and no header'}. Check what each column holds.
      </Text>
      <Grid style={{ gridTemplateColumns: `repeat(${perLine}, minmax(0, 1fr))` }}>
        {sniff.columns.map(({ index, header, samples }) => {
          // A column with no entry in the mapping is shown as ignored. On a change, with() copies
          // the mapping and replaces this one position, leaving the parent's array untouched; it
          // throws for an index outside the array, so the mapping must be as long as the columns.
          const field = mapping[index] ?? 'skip';
          return (
            <Card key={index}>
              <Stack gap="xs">
                <Text weight="semiBold">{header}</Text>
                <Text variant="sm" tone="muted" lines={2}>
                  {samples.join(' · ') || 'No sample values'}
                </Text>
                <SelectField
                  labelAt="hidden"
                  label={`Map ${header} to ${BULK_IMPORT_FIELDS.find((each) => each.field === field)?.label ?? 'Ignore'}`}
                  options={OPTIONS}
                  value={field}
                  onChange={(chosen) => onChange(mapping.with(index, chosen))}
                />
              </Stack>
            </Card>
          );
        })}
      </Grid>
      {issues.length > 0 && <Banner tone="warning">{issues.join(' ')}</Banner>}
    </>
  );
}
