/*
 * Shows the identity and KYC standing of a business, with the form to verify it. The business is
 * the active merchant or, failing that, the one recorded on the locally stored outlet that is
 * selected. Its id feeds one cloud query, whose answer fills both cards, and a reload after the
 * form reports an update refreshes them together.
 */
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { BusinessVerificationForm, startingFrom } from '#features/verification/business-verification-form.tsx';
import { extractBusinessProfileState } from '#services/cloud/business/profile.ts';
import { kycStatusLabel, kycStatusTone } from '#services/merchant/identity.ts';
import { organisationQuery } from '#services/merchant/queries.ts';
import { getLocalStore } from '#services/outlets/directory.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner, Card, FORM_SCREEN_SETTINGS_MAX_WIDTH, LoadState, MetaTitle, Stack, Text } from '#ui/index.ts';
import { MerchantPage, MerchantStatusPill } from '../kit/index.ts';
import { useActiveMerchantId } from '../use-active-merchant.ts';

export function OrganisationProfileScreen() {
  const active = useActiveMerchantId();
  const storeId = useAuthStore((state) => state.selectedStore?.id);
  // Without a selected store the lookup gives null and does not touch the database. The dependency
  // on storeId repeats it when another store is selected.
  const saved = useLocalQuery(async (db) => (storeId ? getLocalStore(storeId, db) : null), [storeId]);
  // True once the id, or its absence, is final. An active merchant settles it without waiting for
  // the local store; with none, the local answer has to be in. Without this the "not linked"
  // banner would flash up while the lookups are still running.
  const known = !active.loading && (active.merchantId !== null || !saved.loading);
  const merchantId = known ? (active.merchantId ?? saved.data?.merchant_id) : null;
  // Null parameters stand for "no business to ask about yet". Until known is true the screen
  // therefore shows the LoadState and not the banner.
  const business = useCloudQuery(organisationQuery, merchantId ? { merchantId } : null);

  return (
    <MerchantPage
      eyebrow="Manage"
      subtitle="Legal entity, KYC, and verification."
      maxWidth={FORM_SCREEN_SETTINGS_MAX_WIDTH}
      onRefresh={business.reload}
    >
      {known && !merchantId ? (
        <Banner tone="danger">This store is not linked to a business yet. Sync or contact support.</Banner>
      ) : (
        <LoadState shape="cards" of={business}>
          {({ kyc, ...detail }) => {
            // The kyc record is taken out first, so the profile is built from the remaining detail
            // alone.
            const profile = extractBusinessProfileState(detail);
            const { businessName, entityType, legalName } = profile;
            // The form is keyed by the merchant's id, so switching business mounts a new one
            // instead of leaving the former starting values in its fields. Its initial status
            // comes from the merchant record, and from the kyc record when that one has none.
            return (
              <>
                <Card>
                  <Stack gap="sm" align="flex-start">
                    <MetaTitle uppercase>Identity</MetaTitle>
                    <Text as="h2" variant="lg" weight="bold" style={{ maxWidth: '100%' }}>
                      {businessName}
                    </Text>
                    <Text>Entity type: {entityType === 'business' ? 'Registered business' : 'Individual'}</Text>
                    {legalName && <Text>Legal name: {legalName}</Text>}
                    <MerchantStatusPill
                      label={`KYC: ${kycStatusLabel(kyc.kyc_status)}`}
                      tone={kycStatusTone(kyc.kyc_status)}
                    />
                  </Stack>
                </Card>
                <Card>
                  <Stack gap="sm">
                    <MetaTitle uppercase>Identity & verification</MetaTitle>
                    <Text weight="semiBold">{kycStatusLabel(kyc.kyc_status)}</Text>
                    <BusinessVerificationForm
                      key={detail.merchant.id}
                      compact
                      businessId={detail.merchant.id}
                      {...startingFrom(profile)}
                      initialKycStatus={detail.merchant.kyc_status ?? kyc.kyc_status}
                      onUpdated={business.reload}
                    />
                  </Stack>
                </Card>
              </>
            );
          }}
        </LoadState>
      )}
    </MerchantPage>
  );
}
