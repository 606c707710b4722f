/*
 * Puts the price books and the choice of book per partner on one page section. The outer component
 * settles outlet and read access, and the inner one runs the queries and hands the same loaded
 * books to both parts. Books and partners load separately, so the book cards can show before the
 * partners arrive.
 */
import { type PartnersScope, usePartnersScope } from '#features/partners/use-partners-scope.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { partnerNamesByBook, sortPartnersForList } from '#services/partners/partner-text.ts';
import { partnersQuery, priceBooksQuery } from '#services/partners/queries.ts';
import { Button, LoadState, Obstacle, Placeholder, Section } from '#ui/index.ts';
import { AssignmentList } from './assignment-list.tsx';
import { PriceBookBooksSection } from './books-section.tsx';

export function PriceBooksSetupSection({ initialPartnerId }: { initialPartnerId?: string }) {
  const scope = usePartnersScope();
  const { storeId, loading, canReadBooks } = scope;
  // Checked before loading, so the section shows as soon as outlet and right are known. The
  // narrowed storeId is written back into scope because the check narrows the local constant, not
  // the object's field. The key starts afresh for another outlet.
  if (storeId && canReadBooks)
    return <Setup key={storeId} scope={{ ...scope, storeId }} partnerId={initialPartnerId} />;
  // Has to precede the refusals below, or they would flash up while the rights are still being
  // fetched.
  if (loading) return <Placeholder of="form" />;
  return storeId ? (
    <Obstacle
      icon="lock-closed-outline"
      title="No access to price books"
      reason="Ask a manager or owner to give you price book access."
    />
  ) : (
    <Obstacle
      icon="storefront-outline"
      title="Choose an outlet"
      reason="Create an outlet first. Price books are saved against your business, using an outlet for access."
    />
  );
}

function Setup({ scope, partnerId }: { scope: PartnersScope; partnerId?: string }) {
  const { storeId, canRead } = scope;
  const books = useCloudQuery(priceBooksQuery, { storeId });
  // Without the right to read partners the query gets null instead of an outlet. As long as there
  // is no partner data, partnerNames stays undefined and the cards say nothing about use.
  const partners = useCloudQuery(partnersQuery, canRead ? { storeId } : null);
  // Partners that have a parent are left out of the assignment list, yet they still count in the
  // names shown on the book cards. The list is keyed by the partner asked for, so asking for
  // another one mounts it anew.
  return (
    <LoadState of={books}>
      {(all) => (
        <>
          <PriceBookBooksSection
            storeId={storeId}
            books={all}
            partnerNames={partners.data && partnerNamesByBook(partners.data)}
            canUpdate={scope.canUpdateBooks}
          />
          {canRead && (
            <Section
              title="Which partner uses which book"
              hint="Each partner's members get that book at the till. To create a partner, use Partners."
              action={
                <Button
                  size="sm"
                  variant="secondary"
                  title="Partners"
                  onPress={() => router.push('/merchant/partners')}
                />
              }
            >
              <LoadState of={partners} empty="No partners yet. Create one in Partners, then give it a book.">
                {(rows) => (
                  <AssignmentList
                    key={partnerId}
                    scope={scope}
                    books={all}
                    partners={sortPartnersForList(rows.filter((partner) => !partner.parent_partner_id))}
                    initialPartnerId={partnerId}
                  />
                )}
              </LoadState>
            </Section>
          )}
        </>
      )}
    </LoadState>
  );
}
