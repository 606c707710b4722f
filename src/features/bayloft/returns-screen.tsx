import { useState } from 'react';
import { Chips } from '#features/shared/chips.tsx';
import type { ReturnInput } from '#services/bayloft/live-types.ts';
import { flattenCatalogQtyByUom, type QtyByUom } from '#services/bayloft/pack-quantities.ts';
import { chosenPlaceOrFloor } from '#services/bayloft/place-selection.ts';
import {
  Card,
  FORM_SCREEN_DEFAULT_MAX_WIDTH,
  Stack,
  showErrorToast,
  Text,
  TextField,
  useAction,
  useOnShownAgain,
  VirtualList,
} from '#ui/index.ts';
import { useBayloft } from './bayloft-provider.tsx';
import { BayloftScreen, toastStockSaved } from './kit/bayloft-screen.tsx';
import { PrimaryButton, SelectRow } from './kit/controls.tsx';
import { placeOptions } from './kit/options.ts';
import { ProductUomQtyFields } from './kit/packs.tsx';

const SUBTITLE = 'This screen does not change stock. Customer returns go through Inventory → Returns.';

const KINDS = [
  { id: 'customer', label: 'Customer' },
  { id: 'supplier', label: 'Supplier' },
] as const;

interface ReturnForm extends Pick<ReturnInput, 'returnKind' | 'party' | 'placeId'> {
  counts: Record<string, QtyByUom>;
}

const EMPTY_FORM: ReturnForm = { returnKind: 'customer', party: '', placeId: '', counts: {} };

export function ReturnsScreen() {
  const { products, locations, saveReturn } = useBayloft();
  const [form, setForm] = useState(EMPTY_FORM);
  const change = (fields: Partial<ReturnForm>) => setForm((form) => ({ ...form, ...fields }));
  useOnShownAgain(() => setForm(EMPTY_FORM));
  const { returnKind, party, counts } = form;
  const placeId = chosenPlaceOrFloor(locations, form.placeId)?.id ?? '';
  const who = returnKind === 'customer' ? 'Customer' : 'Supplier';

  const save = useAction(async () => {
    const lines = flattenCatalogQtyByUom(products, counts);
    const result = await saveReturn({ returnKind, party, placeId, actor: 'You', lines });
    if (!result.ok) return void showErrorToast(result.reason);
    change({ counts: {} });
    toastStockSaved(result.id);
  });

  return (
    <BayloftScreen
      title="Returns"
      subtitle={SUBTITLE}
      maxWidth={FORM_SCREEN_DEFAULT_MAX_WIDTH}
      footer={<PrimaryButton label="Save return" loading={save.busy} onPress={save.run} />}
    >
      <p className="phone-only muted">{SUBTITLE}</p>
      <Card>
        <Stack gap="group">
          <Chips
            label="Return from"
            options={KINDS}
            value={returnKind}
            onChange={(kind) => change({ returnKind: kind })}
          />
          <TextField label={who} placeholder={`${who} name`} value={party} onChange={(party) => change({ party })} />
          <SelectRow
            label="Into"
            options={placeOptions(locations)}
            value={placeId}
            onChange={(placeId) => change({ placeId })}
          />
          <VirtualList
            label="Products"
            rows={products}
            rowHeight={150}
            empty="No products"
            renderRow={(product) => (
              <Stack gap="sm" style={{ paddingBlock: 12 }}>
                <Text as="h2" variant="md" weight="bold">
                  {product.name}
                </Text>
                <ProductUomQtyFields
                  product={product}
                  accessibilityPrefix="Return"
                  qtyByUom={counts[product.id] ?? {}}
                  onChange={(qtyByUom) => change({ counts: { ...counts, [product.id]: qtyByUom } })}
                />
              </Stack>
            )}
          />
        </Stack>
      </Card>
    </BayloftScreen>
  );
}
