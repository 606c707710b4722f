export interface PageOptions {
  search?: string | null;
  limit?: number;
  offset?: number;
}

export const pageQuery = ({ search, limit, offset }: PageOptions) => ({ search: search?.trim(), limit, offset });

/** The cloud answers no more than this at a time. */
const LARGEST_PAGE = 500;

/** The first `limit` products of a list, over as many pages as it takes. */
export async function readProducts<Product, Page extends { products: Product[]; total: number }>(
  limit: number,
  read: (page: { limit: number; offset: number }) => Promise<Page>,
): Promise<Page> {
  const first = await read({ limit: Math.min(limit, LARGEST_PAGE), offset: 0 });
  const products = [...first.products];
  for (let got = products.length; got > 0 && products.length < Math.min(limit, first.total); ) {
    const rest = Math.min(limit - products.length, LARGEST_PAGE);
    const next = await read({ limit: rest, offset: products.length });
    got = next.products.length;
    products.push(...next.products);
  }
  return { ...first, products };
}
