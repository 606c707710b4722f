import { counted } from '#lib/quantity.ts';
import { type BayloftProduct, byId } from '#services/bayloft/model.ts';
import { goneText, readProductNames } from '#services/bayloft/products.ts';
import { confirm } from '#ui/index.ts';

interface Line {
  productId: string;
}

/** Goods that a colleague has withdrawn or hidden since they were typed would stay off the paper without a word. */
export async function mayLeaveOutGone(lines: readonly Line[], products: readonly BayloftProduct[]): Promise<boolean> {
  const gone = lines.flatMap(({ productId }) => (productId && !byId(products, productId) ? productId : []));
  if (gone.length === 0) return true;
  const question = `${goneText(await readProductNames(gone))} Go on without?`;
  return confirm('No longer sold here', question, { confirmText: 'Leave out' });
}

/** A line without a quantity stays off the paper. Whoever forgot to type it should not learn that from the shelf. */
export async function mayLeaveOut<T extends Line>(
  lines: readonly T[],
  products: readonly BayloftProduct[],
  quantityOf: (product: BayloftProduct, line: T) => number,
): Promise<boolean> {
  if (!(await mayLeaveOutGone(lines, products))) return false;
  const [first, ...others] = lines.flatMap((line) => {
    const product = byId(products, line.productId);
    return product && quantityOf(product, line) === 0 ? product : [];
  });
  if (!first) return true;
  const names = first.name + (others.length > 0 ? ` and ${counted(others.length, 'other product')}` : '');
  const question = `${names} ${others.length > 0 ? 'have' : 'has'} no quantity. Go on without?`;
  return confirm('No quantity', question, { confirmText: 'Leave out' });
}
