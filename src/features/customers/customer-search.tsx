/*
 * Finds a customer by typed text and lets the user pick one without leaving the keyboard. The text
 * belongs to the caller and goes into the search hook, which supplies the rows. Focus travels
 * between field and list: the down arrow enters the list, while typing, or the up arrow on the
 * first row, returns to the field. Enter is only noted at first and acted on when no search is
 * running.
 */
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { Customer } from '#services/customers/types.ts';
import { Banner, EmptyState, SearchField, VirtualList } from '#ui/index.ts';
import styles from './customer-quick-select.module.css';
import { CustomerRow } from './customer-row.tsx';
import { useCustomerSearch } from './use-customer-search.ts';

interface CustomerSearchProps {
  storeId: string;
  currencyCode: string;
  currentId?: string;
  excludeDefault: boolean;
  text: string;
  onText(text: string): void;
  onChoose(customer: Customer): void;
  /** Enter was pressed on a search with no match. */
  onNobody?(): void;
}

/** Type, then Enter for the first match or the arrows for another. */
export function CustomerSearch(props: CustomerSearchProps) {
  const { storeId, currencyCode, currentId, excludeDefault, text, onText, onChoose, onNobody } = props;
  const { rows, searching, failed, loadMore } = useCustomerSearch(storeId, text, excludeDefault);
  const field = useRef<HTMLInputElement>(null);
  const results = useRef<HTMLDivElement>(null);
  // Spaces alone don't count as a search: Enter then does nothing and no row is marked as the
  // first match.
  const isTyped = text.trim() !== '';

  // The search that was given up last time goes at the first key.
  useEffect(() => field.current?.select(), []);

  // Enter can come before the results do, and must not pick the first row of the previous search.
  const [entered, setEntered] = useState(false);
  // Being an effect event, it sees the latest rows and callbacks without making the effect run
  // again for them. The note is cleared first, so one Enter acts once. After a failure nothing is
  // chosen and onNobody isn't called, as a failed search doesn't prove that there is no match.
  const takeFirstMatch = useEffectEvent(() => {
    setEntered(false);
    if (failed) return;
    if (rows?.[0]) onChoose(rows[0]);
    else onNobody?.();
  });
  useEffect(() => {
    if (entered && !searching) takeFirstMatch();
  }, [entered, searching]);

  function type(next: string) {
    results.current?.scrollTo({ top: 0 });
    onText(next);
  }

  function stepIntoList(event: KeyboardEvent) {
    if (event.key !== 'ArrowDown') return;
    // Keeps the browser from also handling the arrow itself, by moving the caret or scrolling.
    event.preventDefault();
    results.current?.querySelector<HTMLElement>('[data-row]')?.focus();
  }

  function returnToField({ key, target, ctrlKey, metaKey }: KeyboardEvent) {
    // The pattern fits exactly one non-blank character, so "a" counts as typing, but "Enter",
    // "Tab" and the space bar don't. Shortcuts such as Ctrl+C leave the focus on the row. Moving
    // the focus on key down lets the character itself land in the field.
    const isTyping = (/^\S$/.test(key) && !ctrlKey && !metaKey) || key === 'Backspace';
    const leavesTop = key === 'ArrowUp' && (target as HTMLElement).closest('[data-index="0"]');
    if (isTyping || leavesTop) field.current?.focus();
  }

  // Until rows arrive the list gets undefined, but after a failure an empty array. The empty text
  // is then held back, so that the banner doesn't stand beside a claim that there are no
  // customers.
  return (
    <>
      <div className={styles.search}>
        <SearchField
          ref={field}
          autoFocus
          washed
          enterKeyHint="search"
          placeholder="Search by name or phone..."
          value={text}
          onChange={type}
          onEnter={() => setEntered(isTyped)}
          onKeyDown={stepIntoList}
        />
        {failed && <Banner tone="danger" title="Customers could not be searched. Please try again." />}
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: hears the keys of the rows inside */}
      <div ref={results} className={styles.results} onKeyDown={returnToField}>
        <VirtualList
          label="Customers"
          rows={rows ?? (failed ? [] : undefined)}
          rowHeight={56}
          onEndReached={loadMore}
          empty={
            !failed && <EmptyState icon="people-outline" title={text ? 'No customers found' : 'No customers yet'} />
          }
          renderRow={(customer, index) => (
            <CustomerRow
              customer={customer}
              currencyCode={currencyCode}
              isCurrent={customer.id === currentId}
              isFirstMatch={isTyped && index === 0}
              onPress={() => onChoose(customer)}
            />
          )}
        />
      </div>
    </>
  );
}
