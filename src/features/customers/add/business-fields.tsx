/*
 * Edits a business's type and owner, suggesting existing customers as the owner while a name is
 * typed. Picking a suggestion stores the profile and its name together; typing afterwards drops
 * the profile and keeps only the text.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { phoneText } from '#lib/phone.ts';
import { dotted } from '#lib/values.ts';
import type { BookScope } from '#services/customers/books/scope.ts';
import type { NewCustomerDraft } from '#services/customers/form/inputs.ts';
import { searchOutletPersonOwners } from '#services/customers/lookups.ts';
import { FilterChip, type Form, Grid, Row, TextField } from '#ui/index.ts';

interface BusinessFieldsProps {
  storeId: string;
  scope: BookScope;
  form: Form<NewCustomerDraft>;
}

/** The owner is one of the outlet's customers, or just a name. */
export function BusinessFields({ storeId, scope, form }: BusinessFieldsProps) {
  // At most one customer is linked at a time, and a null owner means that ownerText is just a
  // name.
  const { owner, ownerText } = form.values;
  // Once an owner is picked the search text goes back to empty, so the picked name is not itself
  // searched for.
  const text = owner ? '' : ownerText;
  // The key uses scope.ownerBook and not scope, since the parent builds a new scope object on each
  // render and the key would otherwise change every time.
  const { data: people = [] } = useLocalQuery(
    (db) => searchOutletPersonOwners(storeId, text, 6, scope, db),
    [storeId, text, scope.ownerBook],
    { once: true },
  );
  return (
    <>
      <Grid min={200}>
        <TextField label="Business type" placeholder="Provision shop, chop bar…" {...form.field('businessType')} />
        <TextField
          label="Owner"
          autoComplete="off"
          icon={owner ? 'checkmark' : undefined}
          value={owner?.name ?? ownerText}
          onChange={(typed) => form.set({ owner: null, ownerText: typed })}
        />
      </Grid>
      {people.length > 0 && (
        <Row wrap role="group" aria-label="Customers who may be the owner">
          {people.map(({ customer_id, profile_id, name, phone }) => (
            <FilterChip
              key={customer_id}
              label={dotted(name, phoneText(phone))}
              onPress={() => form.set({ owner: { profileId: profile_id, name }, ownerText: name })}
            />
          ))}
        </Row>
      )}
    </>
  );
}
