/*
 * Lists the purchases of the sourcing mock-up, those from the provider first and the fixed samples
 * after them. Each card looks up its warehouse and seller by id and falls back to plain words or
 * the id when there is no match. The button for a receipt shows a message and creates no document.
 */
import { router } from '#features/shell/navigation.tsx';
import { formatBusinessDate } from '#lib/calendar/index.ts';
import { withUnbrokenFigures } from '#lib/quantity.ts';
import {
  formatGhs,
  MOCK_PURCHASES,
  MOCK_WAREHOUSES,
  type SourcingPurchase,
  sellerById,
  statusLabel,
} from '#services/merchant/sourcing/sample-data.ts';
import {
  Banner,
  Button,
  Card,
  FORM_SCREEN_WIDE_MAX_WIDTH,
  Row,
  Stack,
  StatusBadge,
  Text,
  useToastStore,
} from '#ui/index.ts';
import { SourcingPage } from './sourcing-page.tsx';
import { useSourcingMock } from './sourcing-provider.tsx';

/**
 * In milliseconds, handed to the toast store with the message.
 */
const TOAST_MS = 2200;
/**
 * Swaps the theme's text and surface colours. As both are CSS variables, the pill follows the
 * theme without further rules.
 */
const DARK_PILL = { background: 'var(--text)', color: 'var(--surface)' };

export function SourcingPurchasesScreen() {
  const { purchases } = useSourcingMock();
  // The two lists are joined into a new array, so neither the provider's list nor the samples
  // change. The id is the React key across both, so an id made by the provider must not repeat one
  // of the samples.
  return (
    <SourcingPage
      eyebrow="Sourcing · Online · Mockup"
      subtitle="Prototype purchase history only. It does not create stock or a warehouse receive document."
      maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
    >
      <Row>
        <Button
          size="sm"
          variant="ghost"
          icon="arrow-back"
          title="Browse sourcing"
          onPress={() => router.push('/merchant/sourcing')}
        />
      </Row>
      <Banner icon="cloud-outline">
        Prototype data only. Use Receive Stock for real warehouse receipts; this screen does not change warehouse
        balances.
      </Banner>
      <Stack>
        {[...purchases, ...MOCK_PURCHASES].map((purchase) => (
          <PurchaseCard key={purchase.id} {...purchase} />
        ))}
      </Stack>
    </SourcingPage>
  );
}

/**
 * Takes the fields of a purchase as props, which lets the list spread a record straight into the
 * card.
 */
function PurchaseCard({
  id,
  sellerId,
  status,
  placedAt,
  totalGhs,
  warehouseId,
  lineSummary,
  deliveryCode,
}: SourcingPurchase) {
  // Undefined when no warehouse has this id. The toast then says 'warehouse' and the line of
  // details 'Warehouse', to suit their places in the text.
  const warehouse = MOCK_WAREHOUSES.find((each) => each.id === warehouseId)?.name;
  // Decides both the dark pill and the receipt button, so the two can't disagree. A purchase in
  // another status gets neither.
  const hasArrived = status === 'receive_pending' || status === 'delivered';
  // getState reads the store at the moment of the press. The card does not subscribe, so it is not
  // drawn again whenever a toast comes or goes.
  const openDraft = () =>
    useToastStore.getState().show(`Draft consignment opened for ${warehouse ?? 'warehouse'} (mock)`, 'info', TOAST_MS);
  // A seller missing from the samples is shown by its id, so the card still tells whose purchase
  // it is. The delivery code has a line only when there is one.
  return (
    <Card>
      <Stack gap="xs">
        <Row justify="space-between">
          <Text variant="sm" tone="muted" mono>
            {id}
          </Text>
          <StatusBadge label={statusLabel(status)} style={hasArrived ? DARK_PILL : undefined} />
        </Row>
        <Text as="h2" weight="semiBold">
          {sellerById(sellerId)?.name ?? sellerId}
        </Text>
        <Text>{withUnbrokenFigures(lineSummary)}</Text>
        <Text variant="sm" tone="muted">
          {[formatBusinessDate(placedAt), warehouse ?? 'Warehouse', formatGhs(totalGhs)].join(' · ')}
        </Text>
        {deliveryCode && (
          <Text variant="sm" numeric>
            Delivery code {deliveryCode}
          </Text>
        )}
        {hasArrived && (
          <Row>
            <Button
              size="sm"
              variant="secondary"
              icon="download-outline"
              title="Open draft receive"
              onPress={openDraft}
            />
          </Row>
        )}
      </Stack>
    </Card>
  );
}
