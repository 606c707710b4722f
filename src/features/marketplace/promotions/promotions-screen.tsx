/*
 * Lets the user pick one of the store's campaigns and opt products into it. The campaigns come
 * from a cloud query, the choice is kept as an id, and the campaign itself is looked up in the
 * current answer on each render. From it follows the detail side, `products`, which the shell sets
 * beside or in place of the list. List and selector share one `chooser` object, so both always
 * show and change the same choice.
 */
import { useState } from 'react';
import { useQueueSplit } from '#features/orders/queue-frame.tsx';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import type { Campaign } from '#services/marketplace/promotions/campaign-api.ts';
import { campaignsQuery } from '#services/marketplace/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Button,
  EmptyState,
  LoadState,
  MasterDetailShell,
  OfflineNotice,
  PATTERN_B_MASTER_WIDTH,
  PATTERN_B_SPLIT_MIN,
  Page,
  Placeholder,
  Row,
  Text,
} from '#ui/index.ts';
import { CampaignListPane, CampaignSelector } from './campaign-choosers.tsx';
import { CampaignProducts } from './campaign-products.tsx';
import {
  PROMOTIONS_CAMPAIGNS_TITLE,
  PROMOTIONS_EMPTY_COPY,
  PROMOTIONS_EMPTY_DETAIL_COPY,
  PROMOTIONS_EMPTY_DETAIL_TITLE,
  PROMOTIONS_EMPTY_HINT,
  PROMOTIONS_HINT,
  PROMOTIONS_LOADING_LABEL,
  PROMOTIONS_OFFLINE_COPY,
  PROMOTIONS_PAGE_WIDTH,
  PROMOTIONS_PHONE_HINT,
  PROMOTIONS_SUBTITLE,
  PROMOTIONS_TITLE,
} from './promotions-view.ts';

/**
 * Built once for the module, as it depends on no props or state.
 */
const LOADING = (
  <div>
    <Text as="p" variant="sm" tone="muted">
      {PROMOTIONS_LOADING_LABEL}
    </Text>
    <Placeholder of="table" />
  </div>
);

export function PromotionsScreen() {
  const storeId = useAuthStore((auth) => auth.selectedStore?.id);
  const outletName = useAuthStore((auth) => auth.selectedStore?.name);
  // Without a selected store there are no parameters to ask with, hence null.
  const query = useCloudQuery(campaignsQuery, storeId ? { storeId } : null);
  const isSplit = useQueueSplit();
  const [chosenId, setChosenId] = useState<string | null>(null);
  // Looked up rather than stored, so refreshed data reaches the detail at once. If the campaign is
  // gone from the answer, for instance after a change of store, this is undefined and the detail
  // closes by itself.
  const campaign = query.data?.find(({ id }) => id === chosenId);
  const close = () => setChosenId(null);

  const chooser = {
    campaigns: query.data ?? [],
    selectedCampaign: campaign,
    onSelectCampaign: ({ id }: Campaign) => setChosenId(id),
  };
  const offline = <OfflineNotice>{PROMOTIONS_OFFLINE_COPY}</OfflineNotice>;
  // Needs both a store and a campaign. The key holds both ids, so switching either one mounts the
  // products afresh, and texts or ticks of one campaign cannot carry over to another. Outside the
  // split layout the top block adds the way back, the offline notice and a selector for changing
  // campaign without returning to the list.
  const products = storeId && campaign && (
    <CampaignProducts
      key={`${storeId}:${campaign.id}`}
      storeId={storeId}
      campaign={campaign}
      hint={isSplit ? PROMOTIONS_HINT : PROMOTIONS_PHONE_HINT}
      top={
        !isSplit && (
          <>
            <Row>
              <Button
                size="sm"
                variant="ghost"
                icon="chevron-back"
                title={PROMOTIONS_CAMPAIGNS_TITLE}
                onPress={close}
              />
            </Row>
            {offline}
            <CampaignSelector {...chooser} />
          </>
        )
      }
    />
  );

  // The notice stands above the content only when there is data to show. Before that, `LoadState`
  // gets the same text as its reason.
  return (
    <Page
      eyebrow={outletName}
      title={PROMOTIONS_TITLE}
      subtitle={PROMOTIONS_SUBTITLE}
      maxWidth={PROMOTIONS_PAGE_WIDTH}
      scrollable={false}
    >
      {query.data && offline}
      <LoadState
        of={query}
        offlineReason={PROMOTIONS_OFFLINE_COPY}
        skeleton={LOADING}
        empty={
          <EmptyState icon="megaphone-outline" title={PROMOTIONS_EMPTY_COPY} description={PROMOTIONS_EMPTY_HINT} />
        }
      >
        {() => (
          // A campaign's products are all of the outlet's, so they are fetched only for somebody who opens it.
          <MasterDetailShell
            splitMinWidth={PATTERN_B_SPLIT_MIN}
            resizable={false}
            masterFixedWidth={PATTERN_B_MASTER_WIDTH}
            master={<CampaignListPane {...chooser} />}
            onClose={close}
            hasSelection={Boolean(products)}
            first={query.data?.[0]}
            detail={products}
            emptyDetail={
              <EmptyState
                icon="megaphone-outline"
                title={PROMOTIONS_EMPTY_DETAIL_TITLE}
                description={PROMOTIONS_EMPTY_DETAIL_COPY}
              />
            }
          />
        )}
      </LoadState>
    </Page>
  );
}
