/*
 * Offers the two decisions on one recommended delete and sends the chosen one to the cloud. Both
 * buttons run the same action, told apart by a boolean, but Delete gets there only through a
 * confirm dialog. After either result the queue is read again, so the list follows the server.
 */
import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { apiErrorMessage } from '#services/cloud/api-error.ts';
import {
  approveCustomerDeleteRecommendation,
  dismissCustomerDeleteRecommendation,
} from '#services/customers/delete-recommendations.ts';
import { deleteRecommendationsQuery } from '#services/customers/queries.ts';
import { Button, confirm, Row, showInfo, showSuccessToast, useAction } from '#ui/index.ts';
import { type RecommendationRow, recommendedDeletesConfirmMessage } from './recommendation-labels.ts';

export function RecommendationActions({ storeId, row }: { storeId: string; row: RecommendationRow }) {
  const { isOnline } = useNetworkStatus();
  // A failed decision is shown here and not thrown on, so the refresh below runs after success and
  // failure alike.
  const decide = useAction(async (approve: boolean) => {
    try {
      await (approve ? approveCustomerDeleteRecommendation : dismissCustomerDeleteRecommendation)(storeId, row.id);
      showSuccessToast(`${row.customer} ${approve ? 'deleted' : 'kept'}`);
    } catch (error) {
      showInfo(approve ? 'Could not delete' : 'Could not dismiss', apiErrorMessage(error, 'Please try again.'));
    }
    // Also after a refusal: another manager may have decided first.
    await refreshQueries(deleteRecommendationsQuery);
  });

  async function askThenDelete() {
    const options = { confirmText: 'Delete', destructive: true };
    if (await confirm('Delete customer', recommendedDeletesConfirmMessage(row), options)) await decide.run(true);
  }

  // One running decision locks both buttons, so a row cannot be dismissed while its delete is on
  // the way. Offline, neither can be pressed.
  const disabled = decide.busy || !isOnline;
  return (
    <Row gap="sm" justify="flex-end">
      <Button
        size="sm"
        variant="secondary"
        title="Dismiss"
        aria-label="Dismiss recommendation"
        disabled={disabled}
        onPress={() => decide.run(false)}
      />
      <Button
        size="sm"
        variant="dangerSoft"
        title="Delete"
        aria-label="Delete customer"
        disabled={disabled}
        loading={decide.busy}
        onPress={askThenDelete}
      />
    </Row>
  );
}
