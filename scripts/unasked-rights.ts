/*
 * Finds rights that a job or micro role holds but no source asks for, by searching the joined text
 * of the sources for each right, apart from listed exceptions. Nothing is parsed, so a quoted
 * mention in a comment counts as asking too.
 */
import { RIGHTS_BY_MICRO_ROLE, type Right, rightsOfJob } from '../src/lib/trade/people/rights.ts';

/**
 * Not searched: a right named where it is given out would otherwise count as asked.
 */
const TABLE = 'src/lib/trade/people/rights.ts';

/** Jobs have these and role packs may name them, but there is nothing that only they open. */
const ASKED_BY_NOTHING: { [right in Right]?: string } = {
  'products:export': 'whoever sees the goods may take the list along, a cashier too',
  'orders:create': 'an order is a sale, which needs sales:create; others come from the marketplace',
  'sales:discount': 'nobody types a discount at the till: offers, coupons and agreed prices have rights of their own',
  'promotions:activate': 'the marketplace starts its campaigns; an outlet only joins with promotions:create',
  'agreed_prices:read': 'who agreed which price is a report, and read by the right for reports',
  'devices:register': 'every device registers itself when somebody signs in',
};

/** Rights that jobs have, and that make no difference to anybody. */
export function findUnaskedRights(sources: Record<string, string>): string[] {
  const asking = Object.entries(sources).filter(([file]) => file !== TABLE && !/\.test\.tsx?$/.test(file));
  const text = asking.map(([, source]) => source).join('\n');
  const held = new Set([...rightsOfJob('manager'), ...Object.values(RIGHTS_BY_MICRO_ROLE).flat()]);
  return [...held].filter((right) => {
    const [area, action] = right.split(':');
    // For `sales:create` this finds `'sales', 'create'` and `'sales', action: 'create'`, where the
    // halves stand apart.
    const pair = new RegExp(`'${area}',\\s*'${action}'|'${area}', action: '${action}'`);
    return !Object.hasOwn(ASKED_BY_NOTHING, right) && !text.includes(`'${right}'`) && !pair.test(text);
  });
}
