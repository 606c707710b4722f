import { RIGHTS_BY_MICRO_ROLE, rightsOfJob } from '../src/lib/trade/people/rights.ts';

const TABLE = 'src/lib/trade/people/rights.ts';

/** Jobs have had these since the beginning, and role packs may name them. */
const NOT_ASKED_YET = [
  'products:export',
  'orders:create',
  'sales:discount',
  'promotions:activate',
  'agreed_prices:read',
  'devices:register',
];

/** Rights that jobs have, and that make no difference to anybody. */
export function findUnaskedRights(sources: Record<string, string>): string[] {
  const asking = Object.entries(sources).filter(([file]) => file !== TABLE && !/\.test\.tsx?$/.test(file));
  const text = asking.map(([, source]) => source).join('\n');
  const held = new Set([...rightsOfJob('manager'), ...Object.values(RIGHTS_BY_MICRO_ROLE).flat()]);
  return [...held].filter((right) => {
    const [area, action] = right.split(':');
    const pair = new RegExp(`'${area}',\\s*'${action}'|'${area}', action: '${action}'`);
    return !NOT_ASKED_YET.includes(right) && !text.includes(`'${right}'`) && !pair.test(text);
  });
}
