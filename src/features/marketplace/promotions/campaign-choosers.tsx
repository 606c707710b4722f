/*
 * Lets a person pick a campaign in one of two layouts that share the same rows: a pane that is
 * always open, and a card that unfolds on a press. Each keeps its own filter text, narrows the
 * campaigns and hands them to the rows. The selection itself belongs to the caller, which gets the
 * whole campaign back through onSelectCampaign.
 */
import { useState } from 'react';
import { statusWord } from '#lib/values.ts';
import type { Campaign } from '#services/marketplace/promotions/campaign-api.ts';
import {
  campaignSearchFields,
  filterPromotionsCampaigns,
  formatCampaignMeta,
  formatCampaignTypeLabel,
  getCampaignStatus,
} from '#services/marketplace/promotions/campaigns.ts';
import {
  Card,
  EmptyState,
  Icon,
  ListPane,
  ListRow,
  MetaTitle,
  Row,
  SearchField,
  Stack,
  StatusBadge,
  Text,
  useReveal,
} from '#ui/index.ts';
import styles from './promotions.module.css';
import {
  PROMOTIONS_CAMPAIGN_SEARCH_PLACEHOLDER,
  PROMOTIONS_CAMPAIGNS_TITLE,
  promotionsCampaignMetaTitle,
} from './promotions-view.ts';

/**
 * Looked up directly with the result of getCampaignStatus, so a new status needs an entry here.
 * The const assertion keeps the tones as literal types, which a plain object would widen to
 * string.
 */
const STATUS_LOOKS = {
  active: { label: 'Active', tone: 'success' },
  upcoming: { label: 'Upcoming', tone: 'primary' },
  ended: { label: 'Ended', tone: 'danger' },
  paused: { label: 'Paused', tone: 'warning' },
} as const;

export const CampaignStatusPill = ({ campaign }: { campaign: Campaign }) => (
  <StatusBadge {...STATUS_LOOKS[getCampaignStatus(campaign)]} />
);

interface ChooserProps {
  campaigns: readonly Campaign[];
  selectedCampaign?: Campaign;
  onSelectCampaign(campaign: Campaign): void;
}

/**
 * Expects a list that the caller has already narrowed. Rows are compared by id, so a campaign that
 * was loaded again as a new object still shows as selected.
 */
function CampaignRows({ campaigns, selectedCampaign, onSelectCampaign }: ChooserProps) {
  if (campaigns.length === 0) return <EmptyState title="No campaigns match your search" />;
  return campaigns.map((campaign) => (
    <ListRow
      key={campaign.id}
      title={campaign.title}
      titleBadge={<CampaignStatusPill campaign={campaign} />}
      subtitle={formatCampaignTypeLabel(campaign.type)}
      detail={formatCampaignMeta(campaign)}
      selected={campaign.id === selectedCampaign?.id}
      onPress={() => onSelectCampaign(campaign)}
    />
  ));
}

/**
 * The count in the header is of all campaigns, not of those that match. The narrowed list is
 * passed after the spread props because the later one wins; the other way round the filter would
 * do nothing.
 */
export function CampaignListPane(props: ChooserProps) {
  const [filter, setFilter] = useState('');
  const header = (
    <Stack gap="sm" grow>
      <Row wrap justify="space-between">
        <Text as="h2" variant="md" weight="bold">
          {PROMOTIONS_CAMPAIGNS_TITLE}
        </Text>
        <MetaTitle>{promotionsCampaignMetaTitle(props.campaigns.length)}</MetaTitle>
      </Row>
      <SearchField washed placeholder={PROMOTIONS_CAMPAIGN_SEARCH_PLACEHOLDER} value={filter} onChange={setFilter} />
    </Stack>
  );
  return (
    <ListPane header={header}>
      <CampaignRows {...props} campaigns={filterPromotionsCampaigns(props.campaigns, filter)} />
    </ListPane>
  );
}

/** Where the list has no room beside the products. */
export function CampaignSelector({ campaigns, selectedCampaign: chosen, onSelectCampaign }: ChooserProps) {
  // One state holds both facts: null is closed, an empty string is open with no filter, and any
  // other text is open and filtering. A separate open flag could fall out of step with the text.
  const [filter, setFilter] = useState<string | null>(null);
  const isOpen = filter !== null;
  const card = useReveal<HTMLDivElement>(isOpen);
  // Going back to null closes the card and drops the filter in one step, so the next opening
  // starts with the full list.
  function choose(campaign: Campaign): void {
    setFilter(null);
    onSelectCampaign(campaign);
  }
  // The first row stays in place whether the card is open or closed, and shows the chosen campaign
  // or asks for one. Pressing it while open closes the card without a choice.
  return (
    <Card ref={card} padded={false}>
      <ListRow
        leading={<Icon name="megaphone-outline" />}
        title={chosen?.title ?? 'Select a campaign'}
        titleBadge={chosen && <CampaignStatusPill campaign={chosen} />}
        subtitle={chosen && formatCampaignMeta(chosen)}
        trailing={<Icon name={isOpen ? 'chevron-up' : 'chevron-down'} />}
        accessibilityLabel={`Campaign: ${chosen?.title ?? 'none'}`}
        onPress={() => setFilter(isOpen ? null : '')}
      />
      {isOpen && (
        <>
          <Stack padding="sm">
            <SearchField autoFocus washed placeholder="Filter campaigns..." value={filter} onChange={setFilter} />
          </Stack>
          <div className={styles.choices}>
            <CampaignRows
              campaigns={campaigns.filter((campaign) =>
                campaignSearchFields(campaign).some((field) => field.includes(statusWord(filter))),
              )}
              selectedCampaign={chosen}
              onSelectCampaign={choose}
            />
          </div>
        </>
      )}
    </Card>
  );
}
