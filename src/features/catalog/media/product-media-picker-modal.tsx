import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import type { MediaAsset } from '#services/catalog/media-library.ts';
import { businessMediaQuery } from '#services/catalog/queries.ts';
import { Card, LoadState, ProductImage, Row, SearchField, Sheet, Stack, Text } from '#ui/index.ts';

const MOST_SHOWN = 48;

interface MediaPickerProps {
  merchantId: string;
  storeId?: string | null;
  /** The caller attaches the picture and closes the picker. */
  onSelect(asset: MediaAsset): void;
  onClose(): void;
}

export function ProductMediaPickerModal({ merchantId, storeId, onSelect, onClose }: MediaPickerProps) {
  const [search, setSearch] = useState('');
  const q = search.trim();
  const media = useCloudQuery(businessMediaQuery, { merchantId, storeId, q, limit: MOST_SHOWN });
  return (
    <Sheet visible title="Image Gallery" width={640} onClose={onClose}>
      <Stack style={{ minHeight: '40dvh' }}>
        <SearchField washed placeholder="Search pictures" value={search} onChange={setSearch} />
        <LoadState
          of={media}
          isEmpty={({ items }) => items.length === 0}
          empty={q ? 'No picture of that name' : 'No pictures yet'}
        >
          {({ items, next_cursor }) => (
            <>
              <Row wrap align="stretch">
                {items.map((asset) => (
                  <Card
                    key={asset.id}
                    padded={false}
                    style={{ width: 'min-content', padding: 8 }}
                    onPress={() => onSelect(asset)}
                  >
                    <ProductImage imageUrl={asset.image_url} thumbnailUrl={asset.thumbnail_url} />
                    <Text variant="sm" lines={2}>
                      {asset.name}
                    </Text>
                  </Card>
                ))}
              </Row>
              {next_cursor && (
                <Text as="p" variant="sm" tone="muted">
                  There are more. Type a name to find them.
                </Text>
              )}
            </>
          )}
        </LoadState>
      </Stack>
    </Sheet>
  );
}
