/*
 * Offers to fill an outlet with sample products or to clear them again, depending on what the
 * local database says. One query reads three facts about the outlet, and from them the component
 * draws the clear row, the add row or nothing. Both actions go through the demo data service and
 * report back by toast or dialog.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { SupportActionRow } from '#features/support/support-action-row.tsx';
import { counted } from '#lib/quantity.ts';
import { errorMessage } from '#lib/values.ts';
import { demoDataService } from '#services/settings/demo-data/demo-data-service.ts';
import { Card, confirm, Section, showInfo, showSuccessToast, useAction } from '#ui/index.ts';

const WHAT_GOES =
  'The sample products go, and with them their lines in sales. A sale of samples alone is deleted. Your own products, customers and debts stay.';

/** Shown only while there is something to do: samples to clear, or an empty outlet to fill. */
export function SampleDataSection({ storeId }: { storeId: string }) {
  // The service reads through the `db` that the query hands in. The outlet id is a dependency
  // because all three answers belong to one outlet.
  const { data } = useLocalQuery(
    async (db) => ({
      products: (await demoDataService.getDemoDataStatus(storeId, db)).demoProductCount,
      wasSeededHere: await demoDataService.shouldShowClearDemoButton(storeId, db),
      isEmpty: await demoDataService.sellsNothing(storeId, db),
    }),
    [storeId],
  );
  const add = useAction(async () => {
    try {
      await demoDataService.addSamples(storeId);
      showSuccessToast('Sample data added');
    } catch (error) {
      showInfo('Could not add sample data', errorMessage(error));
    }
  });
  const clear = useAction(async () => {
    // Declining returns before the service is called, so nothing is deleted. The question stands
    // outside the `try`, which covers the clearing alone.
    if (!(await confirm('Clear sample data?', WHAT_GOES, { confirmText: 'Clear', destructive: true }))) return;
    try {
      // The toast gives the number the service reports as deleted, not the count in the row, which
      // was read earlier.
      const { productsDeleted } = await demoDataService.clearDemoData(storeId);
      showSuccessToast(`${counted(productsDeleted, 'sample product')} cleared`);
    } catch (error) {
      showInfo('Could not clear sample data', errorMessage(error));
    }
  });

  // Either sign is enough: with a count of 0 and `wasSeededHere` true the clear row still comes,
  // and its text counts 0 products.
  const hasSamples = data && (data.products > 0 || data.wasSeededHere);
  // Without data both tests fail, so the section stays away until the first answer. An outlet with
  // samples that also counts as empty gets the clear row.
  if (!hasSamples && !data?.isEmpty) return null;
  return (
    <Section title="Sample data">
      <Card padded={false}>
        {hasSamples ? (
          <SupportActionRow
            last
            icon="trash-outline"
            title="Clear sample data"
            description={`${counted(data.products, 'sample product')} in this outlet`}
            busy={clear.busy}
            onPress={clear.run}
          />
        ) : (
          <SupportActionRow
            last
            icon="flask-outline"
            title="Add sample data"
            description="A few products to try the till with. You can clear them later."
            busy={add.busy}
            onPress={add.run}
          />
        )}
      </Card>
    </Section>
  );
}
