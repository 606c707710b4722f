/*
 * Lists the price books as cards and, for those who may update them, offers creating, editing and
 * deleting. One editing state decides which form is open: it carries an id alone for a new book,
 * or the id and the book for an existing one. Submitting the form validates, converts, writes,
 * refreshes the queries and then closes it, in that order. Deleting goes from the card through a
 * confirmation and does not touch the form. Failures of both kinds of write end in the same
 * dialog.
 */
import { useState } from 'react';
import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { useCloudWrite } from '#features/shared/use-cloud-write.ts';
import { router } from '#features/shell/navigation.tsx';
import { newSyncUuid } from '#lib/ids.ts';
import { counted } from '#lib/quantity.ts';
import { editSince } from '#lib/values.ts';
import { apiErrorMessage } from '#services/cloud/api-error.ts';
import {
  emptyPriceBookForm,
  formatPriceBookValidity,
  priceBookFormFrom,
  priceBookFormToInput,
  validatePriceBookForm,
} from '#services/partners/price-book-form.ts';
import {
  createPriceBook,
  deletePriceBook,
  type PriceBook,
  updatePriceBook,
} from '#services/partners/price-books-api.ts';
import { priceBookQuery, priceBooksQuery } from '#services/partners/queries.ts';
import {
  Button,
  Card,
  confirm,
  DatePickerField,
  FormError,
  Grid,
  Obstacle,
  Pressable,
  Row,
  Section,
  Stack,
  Switch,
  showInfo,
  Text,
  TextField,
  useForm,
} from '#ui/index.ts';

export const bookFacts = (book: PriceBook) =>
  `${formatPriceBookValidity(book)} · ${counted(book.row_count, 'price row')}`;

/**
 * Takes the fallback text first and gives back an error handler, so it fits both an onError option
 * and a catch block.
 */
const tell = (fallback: string) => (error: unknown) => showInfo('Price books', apiErrorMessage(error, fallback));

interface BooksSectionProps {
  storeId: string;
  books: PriceBook[];
  /** By book. Missing where the partners are not known: then no book is called unused. */
  partnerNames?: ReadonlyMap<string | null, string[]>;
  canUpdate: boolean;
}

/**
 * While a form is open the "New price book" button is hidden, but Details on another card can
 * still switch books. The form is keyed by id, so that switch mounts a fresh form instead of
 * carrying one book's typed values into the next.
 */
export function PriceBookBooksSection({ storeId, books, partnerNames, canUpdate }: BooksSectionProps) {
  // A new book's id is drawn when its form opens, so that a retry cannot make it twice.
  const [editing, setEditing] = useState<{ id: string; book?: PriceBook }>();
  return (
    <Section
      title="Price books"
      hint="One merchant-wide book per price list. Partners choose a book; outlets choose which partners they serve."
      action={
        canUpdate &&
        !editing && (
          <Button
            size="sm"
            icon="add"
            title="New price book"
            needsNetwork
            onPress={() => setEditing({ id: newSyncUuid() })}
          />
        )
      }
    >
      {editing && (
        <BookForm
          key={editing.id}
          storeId={storeId}
          {...editing}
          // A save that ends late must not close the form of another book.
          onClose={() => setEditing((open) => (open === editing ? undefined : open))}
        />
      )}
      {books.length === 0 && (
        <Obstacle
          icon="book-outline"
          title="No price books yet"
          reason={
            canUpdate
              ? 'Create a book, then set its prices in the grid.'
              : 'Price books will appear here once a manager creates them.'
          }
        />
      )}
      {books.map((book) => (
        <BookCard
          key={book.id}
          storeId={storeId}
          book={book}
          usedBy={partnerNames && (partnerNames.get(book.id) ?? [])}
          onEdit={canUpdate ? () => setEditing({ id: book.id, book }) : undefined}
        />
      ))}
      {!canUpdate && <Text tone="muted">Read-only: you can see books but not change them.</Text>}
    </Section>
  );
}

/**
 * Without onEdit the card is read-only: no link to the prices and no buttons. For usedBy,
 * undefined and empty differ: undefined leaves the usage line out, while an empty list states that
 * no partner uses the book.
 */
function BookCard(props: { storeId: string; book: PriceBook; usedBy?: string[]; onEdit?(): void }) {
  const { storeId, book, usedBy, onEdit } = props;
  // Called before the early return for read-only cards, because a hook must run in the same order
  // on every render.
  const remove = useCloudWrite(() => deletePriceBook(storeId, book.id, book), {
    refreshes: [priceBooksQuery],
    onError: tell('Could not delete the price book.'),
  });
  // Nothing is sent until the question is answered with Delete. The row count in it comes from the
  // loaded list, so it is as old as that list.
  async function askToDelete() {
    const question = `${book.name} and its ${book.row_count} price rows will be removed.`;
    const answers = { cancelText: 'Keep', confirmText: 'Delete', destructive: true };
    if (await confirm('Delete price book?', question, answers)) await remove.run();
  }
  const facts = (
    <Stack gap={2}>
      <Text weight="bold" tone={book.is_active ? undefined : 'muted'}>
        {book.name}
        {!book.is_active && '  · inactive'}
      </Text>
      <Text variant="sm" tone="muted">
        {bookFacts(book)}
      </Text>
      {usedBy && (
        <Text variant="sm" tone="muted">
          {usedBy.length > 0 ? `Used by ${usedBy.join(', ')}` : 'Not used by any partner yet'}
        </Text>
      )}
      {onEdit && (
        <Text variant="sm" weight="semiBold" tone="primary">
          Edit prices →
        </Text>
      )}
    </Stack>
  );
  if (!onEdit) return <Card>{facts}</Card>;
  // The pressable facts and the buttons are siblings, not nested, so pressing Details or Delete
  // does not also open the price grid.
  return (
    <Card>
      <Row wrap>
        <Pressable
          aria-label={`Open prices for ${book.name}`}
          style={{ flex: '1 1 240px', textAlign: 'start' }}
          onPress={() => router.push({ pathname: '/merchant/price-books/[bookId]', params: { bookId: book.id } })}
        >
          {facts}
        </Pressable>
        <Row>
          <Button size="sm" variant="secondary" title="Details" onPress={onEdit} />
          <Button size="sm" variant="ghost" title="Delete" needsNetwork loading={remove.busy} onPress={askToDelete} />
        </Row>
      </Row>
    </Card>
  );
}

/**
 * With a book the form edits it; without one it creates a book under the given id.
 */
function BookForm({ storeId, id, book, onClose }: { storeId: string; id: string; book?: PriceBook; onClose(): void }) {
  // Read once, when the form mounts, and kept as the baseline that the submitted values are
  // compared with. Recomputing it on later renders could move that baseline under the user's
  // edits.
  const [opened] = useState(() => (book ? priceBookFormFrom(book) : emptyPriceBookForm()));
  const form = useForm({
    initial: opened,
    // Validation errors are thrown outside the try, so they reach useForm as a FormError and not
    // the failure dialog. A failed write is caught below: the dialog shows and onClose is not
    // reached, so the form stays open for another attempt.
    async onSubmit(values) {
      const errors = validatePriceBookForm(values);
      if (Object.keys(errors).length > 0) throw new FormError(errors);
      const input = priceBookFormToInput(values);
      try {
        // Both sides pass through priceBookFormToInput, so like is compared with like. Only an
        // update uses the result; a create sends the whole input.
        const changes = editSince(priceBookFormToInput(opened), input);
        await (book ? updatePriceBook(storeId, id, changes) : createPriceBook(storeId, { ...input, id }));
        // Awaited before closing, so the form does not vanish while the list behind it is still
        // being refreshed. The single-book query is included because the price grid takes its
        // title from it.
        await refreshQueries(priceBooksQuery, priceBookQuery);
        onClose();
      } catch (error) {
        tell('Could not save the price book.')(error);
      }
    },
  });
  const disabled = form.busy;
  // Shared by both date fields and spread before form.field, so a prop of the same name from the
  // field wins.
  const day = { disabled, placeholder: 'DD/MM/YYYY (blank = open)' };
  return (
    <Card>
      <form noValidate onSubmit={form.submit}>
        <Stack>
          <Text as="h3" weight="bold">
            {book ? 'Edit price book' : 'New price book'}
          </Text>
          <TextField
            label="Name"
            required
            placeholder="e.g. Hotel corporate rates"
            autoFocus
            disabled={disabled}
            {...form.field('name')}
          />
          <Grid>
            <DatePickerField label="Valid from" {...day} {...form.field('validFrom')} />
            <DatePickerField label="Valid to" {...day} {...form.field('validTo')} />
          </Grid>
          <Switch
            label="Active"
            hint="Inactive books stop applying at the till."
            disabled={disabled}
            checked={form.values.isActive}
            onChange={(isActive) => form.set({ isActive })}
          />
          <Row justify="end">
            <Button variant="secondary" title="Cancel" disabled={disabled} onPress={onClose} />
            <Button type="submit" title={disabled ? 'Saving…' : 'Save'} needsNetwork disabled={disabled} />
          </Row>
        </Stack>
      </form>
    </Card>
  );
}
