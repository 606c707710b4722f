/*
 * Turns partners into sorted options for a select field, joining the parent's name to a partner's
 * own when it has one. The value and change handler pass straight through to the field, so the
 * caller holds the choice.
 */
import { sortPartnersForList } from '#services/partners/partner-text.ts';
import type { Partner } from '#services/partners/partners-api.ts';
import { SelectField } from '#ui/index.ts';

interface PartnerSelectProps {
  partners: readonly Partner[];
  value: string | null;
  onChange(id: string): void;
  /** Offered before the partners. */
  first?: { id: string; label: string };
}

export function PartnerSelect({ partners, first, ...choice }: PartnerSelectProps) {
  const options = sortPartnersForList(partners).map(({ id, name, parent_name }) => ({
    id,
    label: parent_name ? `${name} · ${parent_name}` : name,
  }));
  return (
    <SelectField
      label="Partner"
      placeholder="Choose a partner"
      options={first ? [first, ...options] : options}
      {...choice}
    />
  );
}
