/*
 * Loads one customer's profile from the local database and shows a not-found page, a page for
 * assigning an unclaimed customer, or the full account with its tabs beside the panel of what is
 * owed. CustomerDetailScreen owns the read and passes a profile on only when it matches the
 * current viewer and customer. Account then derives what the viewer may do, splits the available
 * actions between buttons and a menu, and keeps one sheet state, so at most one of the edit,
 * payment and recommend-delete sheets is open. Changes made in the children are reported to the
 * host through onChanged.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { walkInSign } from '#features/shared/walk-in-sign.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useShortcut, useShortcutLabel } from '#features/till/shortcuts/use-shortcut.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { formatCustomerDirectoryId } from '#services/customers/account/history-csv.ts';
import { type CustomerProfile, readCustomerProfile } from '#services/customers/account/profile.ts';
import { canRecordCustomerPayment } from '#services/customers/collecting/collect-rules.ts';
import type { Customer } from '#services/customers/types.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  AnchoredMenu,
  Avatar,
  Banner,
  Button,
  IconButton,
  LoadState,
  Obstacle,
  Page,
  Row,
  Tabs,
  useAction,
  useMinPageWidth,
  useResponsive,
  WorkPage,
} from '#ui/index.ts';
import { getCustomerDisplayName } from '../party-display.ts';
import styles from './account.module.css';
import { AccountPayment } from './account-payment.tsx';
import { CreditTab } from './credit-tab.tsx';
import { customerDetailBackFallback } from './detail-href.ts';
import { DetailsTab } from './details-tab.tsx';
import { EditCustomerSheet } from './edit-customer-sheet.tsx';
import { passOpenStopGuard } from './open-stop-guard.ts';
import { OwedPanel } from './owed-panel.tsx';
import { RecommendDeleteSheet } from './recommend-delete-sheet.tsx';
import { useCustomerActions } from './use-customer-actions.ts';

const TABS = [
  { id: 'credit', label: 'Credit' },
  { id: 'details', label: 'Details' },
] as const;

/**
 * Keys of the actions that may become buttons beside the tabs once the page is wide enough; the
 * others stay in the menu at any width.
 */
const BUTTON_KEYS = ['visit', 'order', 'cover', 'transfer'];
const BUTTONS_MIN_WIDTH = 1024;

interface CustomerDetailScreenProps {
  customerId: string;
  currencyCode: string;
  visitId?: string | null;
  returnToHub?: boolean;
  initialTab?: 'details' | 'credit';
  openPayment?: boolean;
  hideNewOrder?: boolean;
  onChanged?(): void;
  /** For a host that shows it as a pane: Back closes the pane. */
  onDismiss?(): void;
}

/**
 * The walk-in test comes first, so a default customer reads "Walk-in" whether or not it is active.
 */
function formatCustomerDetailStatus({ is_default, is_active }: Customer): string {
  if (is_default) return 'Walk-in';
  return is_active ? 'Active' : 'Inactive';
}

const formatCustomerDetailMeta = (customer: Customer): string =>
  `Customer ID: ${formatCustomerDirectoryId(customer.id)} • ${formatCustomerDetailStatus(customer)}`;

/**
 * Reads the profile for the selected store, the signed-in viewer and the asked customer, and hands
 * over to Account once the answer fits all of them. A host's onDismiss takes the place of normal
 * back navigation.
 */
export function CustomerDetailScreen(props: CustomerDetailScreenProps) {
  const { customerId } = props;
  const storeId = useAuthStore((auth) => auth.selectedStore?.id ?? '');
  const viewerId = useAuthStore((auth) => auth.user?.id ?? '');
  const goBack = useSafeBackHandler(customerDetailBackFallback(props.returnToHub));
  const onBack = props.onDismiss ?? goBack;
  const read = useLocalQuery(
    (db) => readCustomerProfile(storeId, viewerId, customerId, db),
    [storeId, viewerId, customerId],
  );
  // What was read for the person who had the till before is not shown to this one.
  const isCurrent = read.data?.viewerId === viewerId && read.data.askedId === customerId;
  // A profile read for another viewer or id is treated as not loaded: below, only a null result,
  // meaning no such customer, is passed on as null, and anything else becomes undefined. This
  // keeps "Customer not found" from showing for a stale profile.
  if (read.data && isCurrent) return <Account {...props} profile={read.data} onBack={onBack} />;
  return (
    <Page onBack={onBack}>
      <LoadState of={{ ...read, data: read.data === null ? null : undefined }}>
        {() => (
          <Obstacle
            icon="person-outline"
            title="Customer not found"
            reason="They are not at this outlet, or not in your book."
          />
        )}
      </LoadState>
    </Page>
  );
}

/**
 * Mounted only with a current profile, so the hooks and permission checks here can rely on
 * customer being present.
 */
function Account(props: CustomerDetailScreenProps & { profile: CustomerProfile; onBack(): void }) {
  const { profile, currencyCode, onBack } = props;
  const { customer } = profile;
  const { can } = usePermission();
  const { isMobile } = useResponsive();
  const hasButtons = useMinPageWidth(BUTTONS_MIN_WIDTH);
  const [tab, setTab] = useState(props.initialTab ?? 'details');
  // Undefined means no sheet is open.
  const [sheet, setSheet] = useState<'edit' | 'payment' | 'recommend'>();
  const onClose = () => setSheet(undefined);
  const onChanged = () => props.onChanged?.();
  // The hook supplies the action list, the claim action and the showHardDelete flag, which also
  // decides whether the edit sheet offers the Active switch. When the customer is gone the screen
  // goes back, as there is nothing left to show.
  const { actions, claim, showHardDelete } = useCustomerActions(profile, {
    hideNewOrder: props.hideNewOrder,
    onChanged,
    onGone: onBack,
    onRecommendDelete: () => setSheet('recommend'),
  });

  const mayTakeMoney = canRecordCustomerPayment(can('payments', 'process')) && profile.mode === 'normal';
  // A walk-in can pay only while something is owed: a balance of 0 gives no payment button, 500
  // cents does. Other customers may pay at any balance. The same flag governs the button, the
  // shortcut and the automatic opening.
  const mayPay = mayTakeMoney && (!customer.is_default || customer.credit_balance_cents > 0);
  // The sheet opens only if the open-stop guard resolves truthy. Every route to the payment sheet
  // goes through pay.run, so none of them skips the guard.
  const pay = useAction(async () => (await passOpenStopGuard(profile)) && setSheet('payment'));
  const payKey = useShortcutLabel('primaryContinue');
  useShortcut('primaryContinue', pay.run, { enabled: mayPay });
  // A ref rather than state, because it must outlive renders without causing one. It makes the
  // automatic offer happen once per mount, so closing the sheet or a refreshed profile does not
  // open it again.
  const wasOffered = useRef(false);
  // An effect event sees the latest pay without making it a dependency of the effect. The flag is
  // set even when the guard refuses, so the viewer is not asked a second time.
  const offerPayment = useEffectEvent(() => {
    if (!wasOffered.current) void pay.run();
    wasOffered.current = true;
  });
  // Waits for mayPay, which can turn true after the first render, for example when the profile's
  // balance or mode changes.
  useEffect(() => {
    if (props.openPayment && mayPay) offerPayment();
  }, [props.openPayment, mayPay]);

  const name = getCustomerDisplayName(customer);
  // The walk-in and deleted customers cannot be edited, whatever the viewer's permission.
  const mayEdit = can('customers', 'update') && !customer.is_default && !customer.deleted_at;
  // With room for buttons the actions are split in two, and the menu takes exactly those that did
  // not become buttons. On a narrow page buttons is empty and the menu holds them all.
  const buttons = hasButtons ? actions.filter(({ key }) => BUTTON_KEYS.includes(key)) : [];
  const menu = actions.filter((action) => !buttons.includes(action));
  // Strips all but digits and plus signs, so "(02) 55-01" dials as "025501". The button that calls
  // this is shown only when there is a phone.
  const dial = () => location.assign(`tel:${customer.phone?.replace(/[^+\d]/g, '')}`);
  const header = {
    title: name,
    subtitle: formatCustomerDetailMeta(customer),
    leading: <Avatar name={name} seed={customer.id} sign={walkInSign(name)} size={40} />,
    onBack,
    actions: (
      <Row>
        {customer.phone && !isDesktopHost() && <IconButton icon="call-outline" label={`Call ${name}`} onPress={dial} />}
        {menu.length > 0 && (
          <AnchoredMenu items={menu} runSingleItemDirectly={false}>
            <IconButton icon="ellipsis-horizontal" label="More actions" />
          </AnchoredMenu>
        )}
      </Row>
    ),
  };
  const details = (
    <DetailsTab profile={profile} currencyCode={currencyCode} onEdit={mayEdit ? () => setSheet('edit') : undefined} />
  );
  // Built once because both the unclaimed page and the full account can open it.
  const editor = sheet === 'edit' && (
    <EditCustomerSheet profile={profile} canSwitchOff={showHardDelete} onChanged={onChanged} onClose={onClose} />
  );

  // This return stands after all the hooks, so their order stays the same when claiming the
  // customer changes the mode.
  if (profile.mode === 'unclaimed_cleanup') {
    const assign = <Button size="next" title="Assign to me" loading={claim.busy} onPress={claim.run} />;
    return (
      <Page {...header} compact maxWidth={720} footer={assign}>
        <Banner>
          Nobody looks after this customer yet. Assign them to yourself to sell to them and see their account.
        </Banner>
        {details}
        {editor}
      </Page>
    );
  }

  // On a narrow page the visit action would otherwise sit only in the menu, so it is repeated as
  // the panel's main button and "Record payment" becomes secondary. Coming from the hub it is not
  // repeated.
  const visit = !hasButtons && !props.returnToHub && actions.find(({ key }) => key === 'visit');
  const nextStep = (mayPay || visit) && (
    <>
      {mayPay && (
        <Button
          size="next"
          variant={visit ? 'secondary' : 'primary'}
          title="Record payment"
          keyHint={payKey}
          onPress={pay.run}
        />
      )}
      {visit && <Button size="next" title={visit.label} onPress={visit.onPress} />}
    </>
  );
  return (
    <>
      <WorkPage
        {...header}
        follow={isMobile && tab === 'details' ? 'after' : 'before'}
        top={
          <div className={styles.bar}>
            <Tabs<typeof tab> label="Customer" options={TABS} value={tab} onChange={setTab} />
            {buttons.length > 0 && (
              <Row className={styles.quick}>
                {buttons.map(({ key, label, spokenLabel, icon, onPress }) => (
                  <Button
                    key={key}
                    size="chrome"
                    variant="secondary"
                    title={label}
                    aria-label={spokenLabel}
                    icon={icon}
                    onPress={onPress}
                  />
                ))}
              </Row>
            )}
          </div>
        }
        panel={<OwedPanel profile={profile} currencyCode={currencyCode} nextStep={nextStep} />}
      >
        {tab === 'credit' ? (
          <CreditTab customer={customer} currencyCode={currencyCode} onChanged={onChanged} />
        ) : (
          details
        )}
      </WorkPage>
      {editor}
      {sheet === 'recommend' && <RecommendDeleteSheet customer={customer} onClose={onClose} />}
      {sheet === 'payment' && <AccountPayment {...props} onChanged={onChanged} onClose={onClose} />}
    </>
  );
}
