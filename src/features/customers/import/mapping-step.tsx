/*
 * Shows each column of the file with a few sample values and lets the user choose what it is
 * imported as. It keeps no state: a choice makes a new mapping and hands it to the parent, which
 * passes it back in.
 */
import type { SniffedCsv } from '#services/customers/import/sniff.ts';
import {
  CUSTOMER_IMPORT_TARGETS,
  type CustomerMapping,
  customerImportTargetLabel,
  takesManyColumns,
} from '#services/customers/import/targets.ts';
import { Card, Grid, SearchableSelect, Stack, Text } from '#ui/index.ts';

/**
 * The select needs an id for "not imported", where the mapping holds null. It is translated both
 * ways at the select.
 */
const NONE = 'none' as const;

const OPTIONS = [
  { id: NONE, label: customerImportTargetLabel(null) },
  ...CUSTOMER_IMPORT_TARGETS.map((id) => ({
    id,
    label: customerImportTargetLabel(id),
    meta: takesManyColumns(id) ? 'Takes several columns' : undefined,
  })),
];

interface MappingStepProps {
  file: SniffedCsv;
  /**
   * Indexed by column. `with` copies the array and throws for an index outside it, so there must
   * be an entry for each header, null included.
   */
  mapping: CustomerMapping;
  onChange(mapping: CustomerMapping): void;
}

export function MappingStep({ file, mapping, onChange }: MappingStepProps) {
  return (
    <Card>
      <Stack gap="md">
        {[...file.headers.entries()].map(([column, header]) => (
          <Grid key={column} min={200} gap="xs" align="center">
            <div>
              <Text as="p" weight="semiBold" lines={1}>
                {header}
              </Text>
              <Text as="p" variant="sm" tone="muted" lines={2}>
                {file.samples[column]?.join(' · ') || 'No values in the first rows'}
              </Text>
            </div>
            <SearchableSelect
              label={`Import ${header} as ${customerImportTargetLabel(mapping[column] ?? null)}`}
              labelAt="hidden"
              options={OPTIONS}
              value={mapping[column] ?? NONE}
              onChange={(id) => onChange(mapping.with(column, id === NONE ? null : id))}
            />
          </Grid>
        ))}
      </Stack>
    </Card>
  );
}
