/*
 * Shows what a partner's members get at payment: the price book line, the partner's coupons and,
 * for users who may update, coupons that have no partner. One read of partnerBenefitsQuery feeds
 * both coupon lists, and each write here refreshes that query, so a coupon changes lists through
 * fresh data and not through local state. The sheet for a new coupon is mounted while the panel's
 * creating flag is set, which gives it a blank form and a new id at each opening.
 */
import { useState } from 'react';
import * as v from 'valibot';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useCloudWrite } from '#features/shared/use-cloud-write.ts';
import { router } from '#features/shell/navigation.tsx';
import { newSyncUuid } from '#lib/ids.ts';
import { partnerBookSummary } from '#services/partners/partner-text.ts';
import {
  attachPartnerCoupon,
  createPartnerCoupon,
  detachPartnerCoupon,
  type Partner,
  type PartnerCoupon,
} from '#services/partners/partners-api.ts';
import { formatPriceBookValidity } from '#services/partners/price-book-form.ts';
import { partnerBenefitsQuery } from '#services/partners/queries.ts';
import {
  Button,
  Card,
  confirmLeave,
  DatePickerField,
  Grid,
  LoadState,
  NumberField,
  Row,
  Section,
  Sheet,
  Stack,
  Text,
  TextField,
  useForm,
} from '#ui/index.ts';
import { failureDialog, partnersHome, useGatedScope } from './partners-frame.tsx';
import { useBookNames } from './partners-list-screen.tsx';

/**
 * useBookNames is a hook called inside the JSX, so it has to stay in a part that is evaluated on
 * each render, outside any condition. The button for changing the book is left out for a partner
 * that has a parent.
 */
export function PartnerBenefitsPanel({ partner }: { partner: Partner }) {
  const { storeId, canUpdate, canReadBooks } = useGatedScope();
  const { id } = partner;
  const benefits = useCloudQuery(partnerBenefitsQuery, { storeId, partnerId: id });
  const [creating, setCreating] = useState(false);
  // Without the right to update, or before the data arrives, this is an empty array, and the
  // length check below then drops the whole section, heading included.
  const available = (canUpdate && benefits.data?.available_coupons) || [];
  const changeBook = () => router.push({ pathname: `${partnersHome()}/[id]/benefit-card`, params: { id } });
  const preview = () => router.push({ pathname: `${partnersHome()}/till-preview`, params: { partnerId: id } });
  return (
    <>
      <Section title="Price book">
        <Card>
          <Row wrap justify="space-between">
            <Text weight="semiBold">{partnerBookSummary(partner, useBookNames())}</Text>
            <Row>
              <Button size="sm" variant="ghost" title="Till preview" onPress={preview} />
              {canReadBooks && canUpdate && !partner.parent_partner_id && (
                <Button size="sm" variant="secondary" title="Change book" onPress={changeBook} />
              )}
            </Row>
          </Row>
        </Card>
      </Section>
      <Section
        title="Coupons"
        hint="The cashier enters the code at payment. The till needs a network, and the partner a price book."
        action={
          canUpdate && (
            <Button
              size="sm"
              variant="secondary"
              icon="add"
              title="New coupon"
              needsNetwork
              onPress={() => setCreating(true)}
            />
          )
        }
      >
        <LoadState of={benefits} isEmpty={({ coupons }) => coupons.length === 0} empty="No coupons yet.">
          {({ coupons }) =>
            coupons.map((coupon) => <PartnerCouponRow key={coupon.id} attached partnerId={id} coupon={coupon} />)
          }
        </LoadState>
      </Section>
      {available.length > 0 && (
        <Section title="Coupons without a partner">
          {available.map((coupon) => (
            <PartnerCouponRow key={coupon.id} partnerId={id} coupon={coupon} />
          ))}
        </Section>
      )}
      {creating && <CouponSheet partnerId={id} onClose={() => setCreating(false)} />}
    </>
  );
}

/**
 * Serves both lists. The attached flag picks the write as well as the button's label; the list of
 * coupons without a partner omits it, so undefined means the coupon can be added.
 */
function PartnerCouponRow(props: { partnerId: string; coupon: PartnerCoupon; attached?: boolean }) {
  const { partnerId, coupon, attached } = props;
  const { storeId, canUpdate } = useGatedScope();
  // Attach and detach take the same three arguments, so one write covers both directions. The row
  // keeps no state of its own about the move: the refreshed query decides in which list the coupon
  // appears next.
  const move = useCloudWrite(
    () => (attached ? detachPartnerCoupon : attachPartnerCoupon)(storeId, partnerId, coupon.id),
    { refreshes: [partnerBenefitsQuery], onError: failureDialog('Partner benefits', 'Could not change this coupon.') },
  );
  return (
    <Card>
      <Row wrap justify="space-between">
        <Stack gap={2}>
          <Text weight="bold">{coupon.code}</Text>
          <Text variant="sm" tone="muted">
            {coupon.percent_off}% off · {coupon.is_active ? 'On' : 'Off'} · best of coupon or partner book price
          </Text>
          {(coupon.valid_from || coupon.valid_to) && (
            <Text variant="sm" tone="muted">
              {formatPriceBookValidity(coupon)}
            </Text>
          )}
        </Stack>
        {canUpdate && (
          <Button
            size="sm"
            variant="secondary"
            title={attached ? 'Remove from partner' : 'Add to partner'}
            needsNetwork
            disabled={move.busy}
            onPress={move.run}
          />
        )}
      </Row>
    </Card>
  );
}

/**
 * One message for three failures: no number, 0 or less, and more than 100. So 0 is refused, 0.01
 * and 100 pass, and 100.01 is refused.
 */
const PERCENT = 'Enter a percentage above 0, up to 100.';

/**
 * The form holds an unset date as an empty string, which becomes null here; a chosen day passes
 * through unchanged.
 */
const dayOrNull = v.pipe(
  v.string(),
  v.transform((day) => day || null),
);

/**
 * The order inside each pipe matters. Trimming comes before the check for emptiness, so three
 * spaces are refused and ' spring10 ' becomes 'SPRING10'. For the percentage, the nullable step
 * admits the form's initial null, and the second number step then refuses it with the readable
 * message.
 */
const CouponForm = v.object({
  code: v.pipe(v.string(), v.trim(), v.toUpperCase(), v.nonEmpty('Enter a code.')),
  percent_off: v.pipe(v.nullable(v.number()), v.number(PERCENT), v.gtValue(0, PERCENT), v.maxValue(100, PERCENT)),
  valid_from: dayOrNull,
  valid_to: dayOrNull,
});

function CouponSheet({ partnerId, onClose }: { partnerId: string; onClose(): void }) {
  const { storeId } = useGatedScope();
  // The initializer runs once per mount, so pressing Create again after a failure sends the same
  // id, while a reopened sheet gets a new one.
  const [formId] = useState(newSyncUuid);
  const form = useForm({
    initial: { code: '', percent_off: null as number | null, valid_from: '', valid_to: '' },
    schema: CouponForm,
    // A failed create throws before the last two steps, so the sheet stays open with what was
    // typed. After a success the refresh is awaited first, so the sheet is still there until the
    // list has been asked for again. onClose is then called directly, because the question about
    // unsaved input belongs to closing by hand.
    async onSubmit(coupon) {
      await createPartnerCoupon(storeId, partnerId, coupon, formId);
      await refreshQueries(partnerBenefitsQuery);
      onClose();
    },
  });
  const footer = <Button type="submit" title="Create coupon" needsNetwork loading={form.busy} />;
  return (
    <Sheet
      visible
      title="New coupon"
      busy={form.busy}
      footer={footer}
      onSubmit={form.submit}
      onClose={() => confirmLeave(form.dirty, onClose)}
    >
      <Grid min={150}>
        <TextField label="Code" required autoFocus autoCapitalize="characters" {...form.field('code')} />
        <NumberField label="Percent off" required decimals={2} {...form.field('percent_off')} />
        <DatePickerField label="Valid from" {...form.field('valid_from')} />
        <DatePickerField label="Valid to" {...form.field('valid_to')} />
      </Grid>
    </Sheet>
  );
}
