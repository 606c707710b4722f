/*
 * Draws the home page of an outlet: headline sales figures, a trend chart and the leading products
 * of a chosen period. A gate comes first: without a store or the right to its sales, the page
 * shows a placeholder while that is being worked out, then a welcome with buttons to other pages
 * the role may open. Past the gate, the chosen preset drives one sales query, and its result,
 * called book, feeds the figures, the chart and the product list alike. A cashier without the
 * wider rights gets the same page over their own sales.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { type Path, pathOf, router } from '#features/shell/navigation.tsx';
import { mayOpen, titleOf } from '#features/shell/routing/pages.ts';
import { useOpenRegister } from '#features/till/use-open-register.ts';
import { numberText } from '#lib/quantity.ts';
import { isBareTeamMemberRole } from '#services/auth/permissions/jobs.ts';
import {
  Button,
  Card,
  Grid,
  INTERVAL_SELECT_LABELS,
  ListRow,
  LoadState,
  moneyFigure,
  Obstacle,
  Page,
  PageHeaderActions,
  PageStats,
  Placeholder,
  Row,
  Section,
  Stack,
} from '#ui/index.ts';
import type { QuickDateId } from '../frame/date-presets.ts';
import { DaySumsLine } from '../frame/day-sums-line.tsx';
import { periodParams } from '../frame/linked-period.ts';
import { DatePresets } from '../frame/report-controls.tsx';
import { type OutletSales, useOutletSales } from '../use-outlet-sales.ts';
import { type TillReportGate, useTillReportGate } from '../use-till-report-gate.ts';
import { SalesTrend } from './sales-trend.tsx';

/**
 * Nothing here sorts the products, so these are the first five in the order the sales query gave
 * them.
 */
const TOP_PRODUCTS_SHOWN = 5;

/**
 * Kept outside the component, as it depends on nothing that changes between renders. The header
 * offers it only where mayOpen lets the role into the reports.
 */
const REPORTS = {
  key: 'reports',
  label: 'Reports',
  icon: 'bar-chart-outline',
  onPress: () => router.push('/(tabs)/reports'),
} as const;

/**
 * Hands a named period on in the route's parameters. The dates are null because the preset alone
 * says which days are meant.
 */
const openFor = (pathname: Path, preset: QuickDateId) =>
  router.push(pathOf({ pathname, params: periodParams({ preset, from: null, to: null }) }));

/** Where a day may begin for those who see no sales. */
const OTHER_WORK = ['/inventory', '/bayloft', '/warehouse', '/orders', '/customers'] as const;

/**
 * The hooks all run before the early return for those who may not see sales, since React needs
 * them in the same order on every render. A change that moves one below that return would break
 * the page as soon as the gate opens.
 */
export function RetailHome() {
  const gate = useTillReportGate('reports:view_sales', ['sales:read', 'sales:read_all']);
  const { can, role } = usePermission();
  // Lives only in this component, so the page is back on today whenever it is mounted anew.
  const [preset, setPreset] = useState<QuickDateId>('today');
  // As in the lists of sales, a cashier sees only their own.
  const seesAll = can('sales', 'read_all') || can('reports', 'view_sales');
  // Null asks for the sales of everyone. With neither of the two wider rights the user's own id
  // narrows the query, and the line under the figures then says that these are their own sales.
  const cashierId = seesAll ? null : gate.userId;
  const openRegister = useOpenRegister();
  // The hook cannot be skipped when the gate is shut, so it is handed a null store instead of the
  // real id.
  const sales = useOutletSales(gate.canView ? gate.storeId : null, preset, { cashierId });

  // A gate that is still loading may land here too. That is why loading is asked first inside:
  // otherwise someone with the right could be told for a moment that their job does not include
  // sales.
  if (!gate.storeId || !gate.canView) {
    return (
      <Page subtitle={gate.storeName}>
        {gate.loading ? (
          <Placeholder of="figures chart" />
        ) : (
          <Obstacle
            icon="storefront-outline"
            title={`Welcome to ${gate.storeName}`}
            reason={
              isBareTeamMemberRole(role)
                ? 'You have no job here yet. Ask the owner or a manager to give you one.'
                : 'Your job here does not include its sales. The menu has all that it does.'
            }
          >
            <Row wrap justify="center">
              {OTHER_WORK.filter((path) => mayOpen(path, can)).map((path) => (
                <Button key={path} variant="secondary" title={titleOf(path)} onPress={() => router.push(path)} />
              ))}
            </Row>
          </Obstacle>
        )}
      </Page>
    );
  }
  // The toolbar follows the preset just picked, while the buttons for today and the chart's label
  // go by book.preset, the period of the figures on screen. Should the two differ during a reload,
  // no button for today stands under the sums of another period. A negative basketCents means
  // there is no average and prints a dash, whereas 0 is still shown as money. The button for the
  // register needs both a day with nothing sold and an openRegister to act on.
  return (
    <Page
      subtitle={gate.storeName}
      toolbar={<DatePresets selectedId={preset} onSelect={setPreset} />}
      actions={mayOpen('/reports', can) && <PageHeaderActions actions={[REPORTS]} />}
      onRefresh={sales.reload}
    >
      <LoadState shape="figures chart" of={sales}>
        {(book) => (
          <Stack gap="group" aria-busy={sales.loading}>
            <Stack gap="xs">
              <PageStats
                items={[
                  { label: 'Sales with a payment', ...moneyFigure(book.totalSales, gate.currency) },
                  { label: 'Items sold', value: numberText(book.totalItemsSold), hint: 'Before returns' },
                  { label: 'Tickets', value: numberText(book.sums.ticketCount), hint: 'Paid or not' },
                  {
                    label: 'Average basket',
                    ...(book.basketCents < 0 ? { value: '—' } : moneyFigure(book.basketCents, gate.currency)),
                  },
                ]}
              />
              <DaySumsLine sums={book.sums} money={gate.money} whose={seesAll ? undefined : 'Your own sales'} />
            </Stack>
            {book.preset === 'today' && (
              <Row>
                {book.sums.soldCents === 0 && openRegister && (
                  <Button title={openRegister.actionLabel} onPress={openRegister.onAction} />
                )}
                {can('reports', 'view_sales') && (
                  <Button
                    variant="secondary"
                    title={titleOf('/day-close')}
                    onPress={() => openFor('/day-close', 'today')}
                  />
                )}
              </Row>
            )}
            <Grid min={420} gap={32} align="start">
              <SalesTrend
                points={book.points}
                periodLabel={INTERVAL_SELECT_LABELS[book.preset] ?? ''}
                money={gate.money}
              />
              {book.topProducts.length > 0 && (
                <TopProducts
                  products={book.topProducts}
                  gate={gate}
                  onInsights={can('reports', 'view_sales') && (() => openFor('/performance', preset))}
                />
              )}
            </Grid>
          </Stack>
        )}
      </LoadState>
    </Page>
  );
}

/**
 * Shows a short list without saying how many products were left off. The caller omits the whole
 * section when there are none, so no empty state is needed here.
 */
function TopProducts({
  products,
  gate,
  onInsights,
}: {
  products: OutletSales['topProducts'];
  gate: TillReportGate;
  /**
   * False comes from the caller's `can(...) && handler` when the right is missing, and it passes
   * straight through to leave the section without its button.
   */
  onInsights: false | (() => void);
}) {
  // With eight products, slice(0, 5) keeps places one to five; with three it keeps all three.
  return (
    <Section
      title="Top products"
      hint="By quantity, before coupons and returns"
      action={onInsights && <Button size="sm" variant="ghost" title="Insights" onPress={onInsights} />}
    >
      <Card padded={false}>
        {products.slice(0, TOP_PRODUCTS_SHOWN).map(({ id, name, sold, total_rev }) => (
          <ListRow key={id} dense title={name} subtitle={`${sold} sold`} {...moneyFigure(total_rev, gate.currency)} />
        ))}
      </Card>
    </Section>
  );
}
