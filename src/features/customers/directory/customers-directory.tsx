/*
 * Lists one outlet's customers with search, filters and figures, and opens the one that is tapped.
 * An outer component waits until store and user are known, then mounts an inner one that holds the
 * search text, the filter and the ticked books. These are folded into a single local query, and
 * its result feeds the figures, the table and the add dialog. Import and export start through
 * triggers parked in the customers UI store, which the header buttons call. While an import is
 * open the wizard takes the place of the page, but the inner component stays mounted underneath.
 */
import { lazy, Suspense, useEffect, useRef, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { useShortcut, useShortcutLabel } from '#features/till/shortcuts/use-shortcut.ts';
import { knownCurrency } from '#lib/money.ts';
import {
  buildOwnerBookScopeOptions,
  isOwnerBookScopeSelected,
  offeredOwnerBookSelection,
  ownerBookSelectionFromBookParam,
  ownerBookSelectionToListScope,
} from '#services/customers/books/owner-book.ts';
import { UNCLAIMED_SCOPE_KEY } from '#services/customers/books/scope.ts';
import { getCustomersByStore } from '#services/customers/customer-list.ts';
import type { Customer } from '#services/customers/types.ts';
import { FIELD_HUB_TITLES, parseFieldHubAction, resolveFieldCustomerRowHref } from '#services/field/field-links.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useCartStore } from '#state/cart-store.ts';
import {
  Banner,
  EmptyState,
  FilterChip,
  HorizontalCarouselScrollView,
  LoadState,
  NoResults,
  Page,
  type PageHeaderAction,
  PageHeaderActions,
  PageStats,
  PhoneAction,
  Placeholder,
  SearchField,
} from '#ui/index.ts';
import { buildCustomerDetailHref } from '../account/detail-href.ts';
import { AddCustomerModal } from '../add/add-customer-modal.tsx';
import { crmCountStatItem, crmMoneyStatItem } from '../crm-stats.ts';
import { useCustomersUIStore } from '../customers-ui-store.ts';
import { OwnerBookScopeMultiSelect } from '../owner-book/owner-book-scope-multi-select.tsx';
import { useCustomerOwnerBook } from '../owner-book/use-customer-owner-book.ts';
import { CustomerTable } from './customer-table.tsx';
import { useCustomerExport } from './use-customer-export.ts';

/**
 * `lazy` wants a module with a default export, so the named component is wrapped as one. The
 * wizard's code is fetched when it is first rendered, not with the directory.
 */
const CustomerImportWizard = lazy(async () => ({
  default: (await import('../import/customer-import-wizard.tsx')).CustomerImportWizard,
}));

/**
 * The first limit of each question. Reaching the end of the table doubles it, so the query asks
 * for 60, 120, 240 rows and so on, from the start each time.
 */
const PAGE_SIZE = 60;

/**
 * The first entry is the default, and "is it narrowed" means "is it not this one". Entries are
 * compared by identity, so the state must hold one of these very objects, not a copy. `options` is
 * spread into the query as it stands.
 */
const FILTERS = [
  { label: 'Active', options: {} },
  { label: 'Owes', options: { creditFilter: 'with_credit', includeInactive: true } },
  { label: 'Paid', options: { creditFilter: 'no_credit' } },
  { label: 'Switched off, owes', options: { creditFilter: 'switched_off_owing' } },
  { label: 'With switched off', options: { includeInactive: true } },
] as const;

interface DirectoryProps {
  /** In the field workspace customers are looked up here, and sold to on a visit. */
  purpose?: 'lookup';
}

/**
 * An error takes the page over only while the role is still unresolved; once it is known, a later
 * error leaves the list standing. Without an error the directory is mounted before the role is
 * known, and its query holds back by itself.
 */
export function CustomersDirectory(props: DirectoryProps) {
  const store = useAuthStore((auth) => auth.selectedStore);
  const userId = useAuthStore((auth) => auth.user?.id);
  const book = useCustomerOwnerBook(store?.id, userId);
  if (!store || !userId || (book.error && !book.roleResolved)) {
    return (
      <Page>
        <LoadState of={{ data: undefined, loading: true, error: book.error, reload: book.reload }}>
          {() => null}
        </LoadState>
      </Page>
    );
  }
  const outlet = { storeId: store.id, currencyCode: knownCurrency(store.currency_code) };
  // The key remounts the directory when the store or the user changes. Without it the search text,
  // filter and ticked books of one user would carry over to the next.
  return <Directory key={`${store.id}:${userId}`} {...props} {...outlet} userId={userId} book={book} />;
}

interface OpenDirectoryProps extends DirectoryProps {
  storeId: string;
  currencyCode: string;
  userId: string;
  /**
   * Resolved once in the outer component and handed down, so that both work from the same role and
   * covering owners.
   */
  book: ReturnType<typeof useCustomerOwnerBook>;
}

function Directory({ purpose, storeId, currencyCode, userId, book }: OpenDirectoryProps) {
  const { can } = usePermission();
  const ui = useCustomersUIStore();
  const params = useRouteParams();
  const field = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState('');
  const [chosenFilter, setFilter] = useState<(typeof FILTERS)[number]>(FILTERS[0]);
  // The route's `book` is read at mount only. A later change of that parameter doesn't move the
  // ticks.
  const [ticked, setSelection] = useState(() => ownerBookSelectionFromBookParam(params.book));
  const [isImporting, setImporting] = useState(false);

  // Null for everyone who is not a sales rep, so the list scope is then built without a viewer.
  const viewerId = book.isSalesRep ? userId : null;
  const scopeOptions = buildOwnerBookScopeOptions(book.coveringOwners);
  // The raw ticks stay in state and are matched with the options of this render, because the
  // covering owners can change while the page is open. Everything below must use `selection`, not
  // `ticked`.
  const selection = offeredOwnerBookSelection(ticked, scopeOptions);
  const scope = ownerBookSelectionToListScope(selection, viewerId);
  // What the pool owes is not a rep's to see.
  const showsPool = book.isSalesRep && isOwnerBookScopeSelected(selection, UNCLAIMED_SCOPE_KEY);
  // While the pool is ticked the filter falls back to the default, as its chips are hidden too.
  // `chosenFilter` keeps its value and applies again once the pool is unticked.
  const filter = showsPool ? FILTERS[0] : chosenFilter;
  // Text compares by value, so a scope object that is rebuilt on each render doesn't count as a
  // new question. Anything else that changes which customers match belongs in here.
  const question = JSON.stringify([query, filter.label, scope]);
  // The limit is stored with the question it was raised for. Scroll "ann" to 240 rows and type one
  // more letter: the questions differ, so `limit` is 60 in that same render, with no effect to
  // reset it and no needless read of 240 rows.
  const [shown, setShown] = useState({ question, limit: PAGE_SIZE });
  const limit = shown.question === question ? shown.limit : PAGE_SIZE;
  // Gives undefined until the role is resolved, so no list is read with a scope that may not be
  // the viewer's. `filter.options` and `scope` are missing from the dependencies because
  // `question` stands for both. `isImporting` is among them so that closing the wizard asks for
  // the list again.
  const list = useLocalQuery(
    // Read once after an import, not between all its chunks.
    async (db) =>
      book.roleResolved
        ? getCustomersByStore({ store_id: storeId, query, limit, ...filter.options, ...scope }, db)
        : undefined,
    [storeId, question, limit, isImporting, book.roleResolved],
    { once: isImporting, also: ['sync_queue'] },
  );

  // A rep who was sent here to pick a shop for some action goes straight on to it.
  const action = parseFieldHubAction(useRouteParams().action);
  // The export follows the ticked books but not the search text or the filter chip. With the pool
  // ticked, a rep's export is asked for by book and viewer instead of by the list's scope.
  useCustomerExport(storeId, showsPool ? { ownerBook: 'book', viewerUserId: viewerId } : scope);
  const mayImport = can('customers', 'import');
  const { setImportTrigger, closeAddCustomerModal } = ui;
  // The trigger is null for users without the import permission and after unmount, so nothing can
  // open a wizard that has no page to show it.
  useEffect(() => {
    setImportTrigger(mayImport ? () => setImporting(true) : null);
    return () => setImportTrigger(null);
  }, [mayImport, setImportTrigger]);
  useShortcut('focusSearch', () => field.current?.focus());
  const searchKey = useShortcutLabel('focusSearch');

  // This return must stay below the hooks, or their number would change when the wizard opens and
  // React would throw. Since the component stays mounted, search, filter and ticks are as they
  // were when the wizard closes.
  if (isImporting) {
    return (
      <Suspense fallback={<Placeholder />}>
        <CustomerImportWizard storeId={storeId} onClose={() => setImporting(false)} />
      </Suspense>
    );
  }

  // Serves a tapped row and a customer just added in the dialog, so both end up in the same place.
  function open({ id, is_default, credit_balance_cents }: Customer) {
    // Read at the moment of the tap. A subscription would render the whole list again with each
    // change to the cart.
    const stop = useCartStore.getState().activeVisit;
    const tap = {
      pressedCustomerId: id,
      isDefault: Boolean(is_default),
      visitId: stop?.visitId,
      visitCustomerId: stop?.customerId,
    };
    const toStop = action && resolveFieldCustomerRowHref({ ...tap, action });
    // Without an action, or when it yields no link for this customer, the detail page opens. A
    // balance of 0 cents leads to the details tab; 1500 or -200 leads to the credit tab.
    router.push(
      toStop || buildCustomerDetailHref(id, { purpose, tab: credit_balance_cents === 0 ? 'details' : 'credit' }),
    );
  }
  // Either permission is enough, so a user who may sell can add a customer without the right to
  // create one.
  const mayAdd = can('customers', 'create') || can('sales', 'create');
  const addAction = mayAdd ? { actionLabel: 'Add customer', onAction: ui.openAddCustomerModal } : {};
  // False when the user may not add. The same object goes to the header and to the phone button,
  // so the two can't drift apart.
  const add: PageHeaderAction | false = mayAdd && {
    key: 'add',
    label: 'Add customer',
    icon: 'add',
    primary: true,
    inPageOnPhone: true,
    onPress: ui.openAddCustomerModal,
  };
  // A missing permission leaves `false` in its place, which the `flatMap` in the toolbar turns
  // into nothing.
  const actions: (PageHeaderAction | false)[] = [
    mayImport && { key: 'import', label: 'Import', icon: 'cloud-upload-outline', onPress: ui.triggerImport },
    can('customers', 'read') && {
      key: 'export',
      label: 'Export',
      icon: 'download-outline',
      loading: ui.isExporting,
      onPress: ui.triggerExport,
    },
    add,
  ];
  // Ticked books don't count as narrowing. An empty book with no search therefore reads "No
  // customers yet", and `showAll` clears the search and the filter but leaves the ticks alone.
  const isNarrowed = query.trim() !== '' || filter !== FILTERS[0];
  function showAll() {
    setQuery('');
    setFilter(FILTERS[0]);
  }

  return (
    <Page
      toolbar={
        <SearchField
          ref={field}
          placeholder="Search name, phone or town"
          keyHint={searchKey}
          value={query}
          onChange={setQuery}
        />
      }
      actions={book.roleResolved && <PageHeaderActions actions={actions.flatMap((action) => action || [])} />}
    >
      {action && <Banner>{FIELD_HUB_TITLES[action]}: choose the customer.</Banner>}
      <LoadState of={list} shape="figures table">
        {({ customers, totalCount, hasMore, balanceSummary: { owingCount, dueCents, creditCents } }) => (
          <>
            {!showsPool && (
              <PageStats
                items={[
                  crmMoneyStatItem('Owes', dueCents, currencyCode),
                  crmCountStatItem('Who owes', owingCount),
                  crmMoneyStatItem('Store credit', creditCents, currencyCode),
                  // The walk-in has a row, but is nobody.
                  crmCountStatItem('Customers', totalCount - customers.filter((each) => each.is_default).length),
                ]}
              />
            )}
            <HorizontalCarouselScrollView role="group" aria-label="Customer filters">
              {book.isSalesRep && (
                <OwnerBookScopeMultiSelect options={scopeOptions} selection={selection} onChange={setSelection} />
              )}
              {!showsPool &&
                FILTERS.map((each) => (
                  <FilterChip
                    key={each.label}
                    label={each.label}
                    selected={each === filter}
                    onPress={() => setFilter(each)}
                  />
                ))}
            </HorizontalCarouselScrollView>
            {(customers.length > 0 || isNarrowed) && book.roleResolved && <PhoneAction action={add} />}
            <CustomerTable
              rows={customers}
              currencyCode={currencyCode}
              coveredIds={book.isSalesRep ? book.coveredCustomerIds : undefined}
              onOpen={open}
              onEndReached={() => hasMore && !list.loading && setShown({ question, limit: limit * 2 })}
              empty={
                isNarrowed ? (
                  <NoResults title="No customers found" onClear={showAll} />
                ) : (
                  <EmptyState icon="people-outline" title="No customers yet" {...addAction} />
                )
              }
            />
          </>
        )}
      </LoadState>
      <AddCustomerModal
        visible={ui.addCustomerModalVisible}
        storeId={storeId}
        searchText={list.data?.totalCount === 0 ? query : ''}
        onClose={closeAddCustomerModal}
        onSuccess={open}
      />
    </Page>
  );
}
