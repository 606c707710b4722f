/*
 * Draws a product for sourcing in two forms, a short list row and a full grid card. Both take
 * their offers from countedOffers, narrowed by the nearby switch, and quote the first one. The
 * grid card also lets the user choose a pack, whose price, least order and name then replace those
 * of the offer.
 */
import { useState } from 'react';
import { counted } from '#lib/quantity.ts';
import { countedOffers, marginPct } from '#services/merchant/sourcing/offers.ts';
import {
  formatGhs,
  lowestOffer,
  roleLabel,
  type SourcingOffer,
  type SourcingProduct,
  sellerById,
} from '#services/merchant/sourcing/sample-data.ts';
import {
  Card,
  cx,
  FilterChip,
  Icon,
  ListRow,
  MetaTitle,
  Pressable,
  ProductImage,
  Row,
  StatusBadge,
  Text,
} from '#ui/index.ts';
import styles from './product-cards.module.css';

/**
 * The grid card's cost line is worked out from the chosen price, not read from the data: a price
 * of 20 shows a cost of 15.
 */
const COST_SHARE = 0.75;

interface ProductCardProps {
  product: SourcingProduct;
  nearMe: boolean;
  onCompare(): void;
}

/**
 * Math.min without arguments gives Infinity, so an empty list is answered with 1. Offers with 12
 * and 6 give 6.
 */
const leastOrder = (offers: SourcingOffer[]) => (offers.length > 0 ? Math.min(...offers.map(({ moq }) => moq)) : 1);

export function ProductListCard({ product, nearMe, onCompare }: ProductCardProps) {
  const offers = countedOffers(product.id, nearMe);
  const sellers = counted(offers.length, 'seller');
  // The price is that of offers[0], so the row relies on the order in which countedOffers returns
  // them. The least order is taken over all of them and may come from a different offer.
  return (
    <ListRow
      variant="card"
      leading={<Icon name="cube-outline" />}
      title={product.name}
      subtitle={`${product.brand} · ${product.category} · ${product.packHint}`}
      detail={
        offers[0]
          ? `${sellers} · from ${formatGhs(offers[0].unitPriceGhs)} · MOQ from ${leastOrder(offers)}`
          : 'No offers in this region'
      }
      trailing={<Icon name="git-compare-outline" />}
      onPress={onCompare}
    />
  );
}

export function ProductGridCard(props: ProductCardProps & { onRoleSelect(sellerId: string): void }) {
  const { product, nearMe, onCompare, onRoleSelect } = props;
  // Starts with the first pack, or undefined for a product without packs. React reads this only on
  // the first render, so a card must not be reused for another product; the browse screen keys its
  // cards by product id.
  const [stack, setStack] = useState(product.uomStacks?.[0]);
  const offers = countedOffers(product.id, nearMe);
  // When the list is empty, the lowest offer for the product steps in, so that the card can still
  // name a seller and a price.
  const offer = offers[0] ?? lowestOffer(product.id);
  const seller = offer && sellerById(offer.sellerId);
  // A chosen pack goes before the offer, and 0 stands in when neither exists. `??` passes over
  // null and undefined only, so a pack priced at 0 keeps its 0.
  const price = stack?.unitPriceGhs ?? offer?.unitPriceGhs ?? 0;
  const moq = stack?.moq ?? leastOrder(offers);
  // The margin compares like with like where it can: a pack's own retail figure goes before the
  // product's.
  const margin = marginPct(price, stack?.srpGhs ?? product.srpGhs);
  const pack = stack?.name ?? product.packHint;
  // The SKU is made from the last four characters of the barcode, so one ending in 7890 shows as
  // SO7890. The labels serve as React keys below and must stay distinct.
  const figures = [
    ['SKU', `SO${product.barcode.slice(-4)}`],
    ['Cost / unit', formatGhs(COST_SHARE * price)],
    ['Selected UoM', formatGhs(price)],
  ];

  // The subtotal is for the least order, not for a quantity the user enters: a price of 4 with a
  // least order of 12 shows 48. Its label takes the first word of the pack, so 'Box of 12' reads
  // 'Box'. The seller's name is cut at the first long dash; a name without one stays whole. A
  // pack's chip is marked by object identity, which holds because the state stores an entry of
  // this same list.
  return (
    <Card className={styles.card}>
      <div className={styles.thumb}>
        {product.imageUrl ? (
          <ProductImage imageUrl={product.imageUrl} size="small" fit="contain" />
        ) : (
          <Icon name="cube-outline" size={36} />
        )}
        <Row className={styles.badges} justify="space-between">
          <StatusBadge label={`MOQ ${moq}`} />
          {Boolean(product.discountPct) && <StatusBadge tone="danger" label={`-${product.discountPct}%`} />}
        </Row>
      </div>
      <div>
        <MetaTitle>{product.category}</MetaTitle>
        <Text as="h2" weight="semiBold" lines={2}>
          {product.name}
        </Text>
        <Text variant="sm" tone="muted">
          {product.brand} · {pack}
        </Text>
      </div>
      <Row wrap>
        {product.uomStacks?.map((each) => (
          <FilterChip
            key={each.id}
            className={styles.control}
            label={each.name}
            selected={each === stack}
            onPress={() => setStack(each)}
          />
        ))}
      </Row>
      {seller && (
        <Pressable
          className={cx(styles.control, styles.seller, styles.figures)}
          onPress={() => onRoleSelect(seller.id)}
        >
          <Text variant="sm" weight="medium">
            {seller.name.split('—')[0]?.trim()}
          </Text>
          <StatusBadge label={roleLabel(seller.role)} />
        </Pressable>
      )}
      <dl>
        {figures.map(([label, value]) => (
          <div key={label} className={styles.leader}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <Row justify="space-between">
        <Text variant="sm">Line Subtotal ({pack.split(' ')[0]})</Text>
        <Text weight="bold" numeric>
          {formatGhs(price * moq)}
        </Text>
      </Row>
      <Row>
        <StatusBadge label="∞ Stock" />
        {margin > 0 && <StatusBadge tone="success" label={`▲ ${margin}%`} />}
      </Row>
      <Pressable className={styles.open} onPress={onCompare}>
        Inspect & Order →
      </Pressable>
    </Card>
  );
}
