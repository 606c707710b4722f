/*
 * Creates a partner, creates a sub-partner or edits an existing one with the same form. The outer
 * screen checks rights and loads the partner that the route names, then passes it on either as the
 * one to edit or as the parent. The inner form turns the stored record into field values, converts
 * them back on saving and goes on to the partner's page. Its draft is held under a key, and newer
 * answers from the query are offered to it while it is open.
 */
import { useEffect, useEffectEvent } from 'react';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useHeldForm } from '#features/shared/use-kept.ts';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { errorMessage } from '#lib/values.ts';
import { partnerFormFrom, partnerFormToInput, partnerShown } from '#services/partners/partner-form.ts';
import { PARTNER_KIND_LABELS, PARTNER_KINDS, PARTNERS_PRICE_BOOKS_MENU_PATH } from '#services/partners/partner-text.ts';
import { createPartner, type Partner, updatePartner } from '#services/partners/partners-api.ts';
import { partnerQuery, partnersQuery, priceBooksQuery } from '#services/partners/queries.ts';
import {
  Button,
  FormError,
  FormGroup,
  FormScreenLayout,
  FormWide,
  LoadState,
  Obstacle,
  OfflineNotice,
  SelectField,
  Switch,
  showInfo,
  TextArea,
  TextField,
} from '#ui/index.ts';
import { PartnersPage, partnersHome, useGatedScope, usePartnersBack } from './partners-frame.tsx';

/**
 * A kind without a label shows its id.
 */
const KINDS = PARTNER_KINDS.map((id) => ({ id, label: PARTNER_KIND_LABELS[id] ?? id }));
/**
 * The select needs an id for its first option, while the form stores null for no book. The field
 * translates both ways: null is shown as 'none', and choosing 'none' sets null.
 */
const NO_BOOK = 'none';

/** The form stands only once its partner has loaded: an edit without one would be saved as a second partner. */
export function PartnerFormScreen({ mode }: { mode: 'create' | 'edit' | 'sub' }) {
  const { storeId, canCreate, canUpdate, loading } = useGatedScope();
  const { id = '' } = useRouteParams();
  // A new top-level partner has nothing to read, so the query gets null. For an edit the route's
  // id names the partner itself, for a sub-partner it names the parent.
  const named = useCloudQuery(partnerQuery, mode === 'create' ? null : { storeId, partnerId: id });
  // Rights that are still loading count as granted, so the notice about missing access does not
  // flash up before they are known.
  const allowed = loading || (mode === 'edit' ? canUpdate : canCreate);
  if (allowed && (mode === 'create' || named.data)) {
    // The same loaded record plays two roles. The form decides between update and create by
    // whether partner is set, so a parent passed as partner would be overwritten.
    const role = mode === 'edit' ? { partner: named.data } : { parent: named.data };
    return <PartnerForm key={id} {...role} />;
  }
  return (
    <PartnersPage>
      {allowed ? (
        <LoadState shape="form" of={named}>
          {() => null}
        </LoadState>
      ) : (
        <Obstacle icon="lock-closed-outline" title="No access" reason="Ask a manager or owner to change partners." />
      )}
    </PartnersPage>
  );
}

function PartnerForm({ partner, parent }: { partner?: Partner; parent?: Partner }) {
  const { storeId, canReadBooks } = useGatedScope();
  const goBack = usePartnersBack();
  const books = useCloudQuery(priceBooksQuery, canReadBooks ? { storeId } : null);
  // A sub-partner starts with its parent's kind, which therefore has to be spread last. An edit
  // passes no parent and keeps its own kind.
  const stored = { ...partnerFormFrom(partner), ...(parent?.kind && { kind: parent.kind }) };

  // The key keeps drafts apart by store and role. For 's1' and 'p1', an edit is held under
  // 'partner:s1:p1:undefined', a new sub-partner under 'partner:s1:undefined:p1' and a new partner
  // under 'partner:s1:undefined:undefined'.
  const form = useHeldForm(`partner:${storeId}:${partner?.id}:${parent?.id}`, {
    initial: stored,
    failure: 'Could not save this partner.',
    onError: (message) => showInfo('Save partner', message),
    async onSubmit(values) {
      // A name of spaces counts as empty. Throwing stops the save before any request and ties the
      // message to the name field.
      if (!values.name.trim()) throw new FormError({ name: 'Enter a name' });
      const input = partnerFormToInput(values, { loaded: partner && stored, canReadBooks });
      const { id } = await (partner
        ? updatePartner(storeId, partner.id, { ...input, loaded: partnerShown(form.opened, input) })
        : createPartner(storeId, { ...input, parent_partner_id: parent?.id }, form.entryId));
      // The id comes from the answer, so this works for a new partner as well as an edited one.
      // Replacing the route means that going back does not return to the saved form.
      router.replace({ pathname: `${partnersHome()}/[id]`, params: { id } });
      void refreshQueries(partnerQuery, partnersQuery);
    },
  });

  // An answer from the cache may be followed by a newer one, which the form must not write over.
  const follow = useEffectEvent(() => form.follow(stored));
  // stored is a new object on each render, so as a dependency it would run the effect every time.
  // Its JSON text changes only with its contents, and the effect event reads the latest object
  // without being listed.
  const version = JSON.stringify(stored);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each version of the partner
  useEffect(() => follow(), [version]);

  const { bookId, isActive } = form.values;
  const parentName = parent?.name ?? partner?.parent_name;
  // An inactive book is offered only while it is the selected one, marked as inactive, so the
  // select still has an option for its value. Once another book is chosen, the inactive one leaves
  // the list.
  const bookOptions = (books.data ?? [])
    .filter((book) => book.is_active || book.id === bookId)
    .map((book) => ({ id: book.id, label: book.is_active ? book.name : `${book.name} (inactive)` }));

  return (
    <FormScreenLayout
      subtitle={parentName ? `Under ${parentName}, whose terms apply where these are blank.` : undefined}
      onBack={goBack}
      onSubmit={form.submit}
      footer={<Button type="submit" size="lg" title="Save partner" needsNetwork loading={form.busy} />}
    >
      <OfflineNotice />
      <FormGroup title="Partner">
        <TextField label="Name" required autoFocus={!partner} {...form.field('name')} />
        <SelectField label="Kind" options={KINDS} {...form.field('kind')} />
        <FormWide>
          <TextArea label="Notes" hint="For the office only." {...form.field('notes')} />
        </FormWide>
      </FormGroup>
      <FormGroup title="At the till">
        {canReadBooks && (
          <SelectField
            label="Price book"
            hint={books.error ? errorMessage(books.error) : `Books are kept in ${PARTNERS_PRICE_BOOKS_MENU_PATH}.`}
            placeholder="Price book"
            disabled={!books.data}
            options={[{ id: NO_BOOK, label: parentName ? `${parentName}'s book` : 'No book' }, ...bookOptions]}
            value={bookId ?? NO_BOOK}
            onChange={(id) => form.set({ bookId: id === NO_BOOK ? null : id })}
          />
        )}
        <TextField label="Minimum order" inputMode="numeric" hint="A whole amount." {...form.field('minimumOrder')} />
        <FormWide>
          <TextArea label="Notices" hint="Shown to the cashier who serves a member." {...form.field('notices')} />
        </FormWide>
      </FormGroup>
      {partner && (
        <Switch
          label="Active"
          hint="The members of an archived partner pay public prices at every outlet."
          checked={isActive}
          onChange={(on) => form.set({ isActive: on })}
        />
      )}
    </FormScreenLayout>
  );
}
