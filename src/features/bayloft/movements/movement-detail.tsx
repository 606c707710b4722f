/*
 * Draws the full view of one stock document: its heading, a list of facts and a row for each of
 * its effects on stock. The wording is worked out from the document by the shared movement
 * helpers, while product and supplier names are looked up by id. The receive total and the value
 * of a variance are added only for someone who may see costs.
 */
import { useSeesCost } from '#features/auth/use-permission.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { dotted } from '#lib/values.ts';
import { type BayloftDocument, byId, formatGhs } from '#services/bayloft/model.ts';
import {
  countedAgainstRecord,
  describeMovementDocument,
  formatMovementQty,
  movementEffectSubtitle,
  movementQtyBadgeTone,
  movementTitle,
} from '#services/bayloft/movement-words.ts';
import { documentEffects } from '#services/bayloft/movements.ts';
import { KeyValueList, ListRow, MetaTitle, Stack, StatusBadge, Text, VirtualList } from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { DetailTitle } from '../kit/list-and-detail.tsx';
import { useSuppliers } from '../use-suppliers.ts';

/**
 * A row has a count detail whenever `varianceQty` is defined, so a count that matched the record,
 * with a variance of 0, still shows it. A missing variance value is taken as 0. A product that is
 * not in the list leaves the row's title empty.
 */
export function MovementDetail({ document }: { document: BayloftDocument }) {
  const { products, locations } = useBayloft();
  const seesCost = useSeesCost();
  // Suppliers serve only to name `supplierId`, so the hook is told whether the document has one.
  // Until a match is found, the raw id stands in place of the name.
  const { suppliers } = useSuppliers(Boolean(document.supplierId));
  // The total is tested against undefined and not for truth, so a receive that cost 0 still shows
  // its total.
  const { type, supplierId, totalCostGhs } = document;
  // The eyebrow is used twice: whole above the title, and without its leading "This " in the
  // badge, so "This count" would give "count".
  const { eyebrow, explanation, productsHeading, humanRef, humanRefLabel, note } = describeMovementDocument(document);
  return (
    <>
      <Stack gap={4}>
        <MetaTitle as="p">{eyebrow}</MetaTitle>
        <DetailTitle title={movementTitle(document)} line={explanation}>
          <StatusBadge label={eyebrow.replace(/^This /, '')} />
        </DetailTitle>
      </Stack>
      <KeyValueList
        items={[
          { label: 'When', value: formatStoreDateTime(document.at) },
          { label: 'By', value: document.actor },
          { label: 'Counted by', value: document.countedBy },
          { label: 'Posted by', value: document.postedBy },
          { label: humanRefLabel ?? 'Ref', value: humanRef },
          { label: 'Supplier', value: byId(suppliers, supplierId)?.name ?? supplierId },
          seesCost &&
            type === 'receive' &&
            totalCostGhs !== undefined && { label: 'Total', value: formatGhs(totalCostGhs) },
          { label: document.returnKind === 'supplier' ? 'Supplier' : 'Customer', value: document.party },
          { label: 'Note', value: note },
        ]}
      />
      <Stack gap="sm">
        <MetaTitle as="h3">{productsHeading}</MetaTitle>
        <VirtualList
          surface
          label={productsHeading}
          rows={documentEffects(document, locations)}
          keyExtractor={({ key }) => key}
          renderRow={({ productId, qty, countedQty, systemQty, varianceQty, varianceValueGhs = 0, ...where }) => (
            <ListRow
              title={byId(products, productId)?.name ?? ''}
              subtitle={movementEffectSubtitle(document, where)}
              detail={
                varianceQty !== undefined && (
                  <Text tone={movementQtyBadgeTone(varianceQty)}>
                    {dotted(
                      countedAgainstRecord(countedQty, systemQty, byId(products, productId)),
                      seesCost && formatGhs(varianceValueGhs),
                    )}
                  </Text>
                )
              }
              value={formatMovementQty(type, qty, byId(products, productId))}
              valueTone={movementQtyBadgeTone(qty)}
            />
          )}
        />
      </Stack>
    </>
  );
}
