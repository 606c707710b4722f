/** The finest category that a product can have. */
export interface TaxonomyLeaf {
  id: string;
  name: string;
  /** "Groceries / Drinks / Water" */
  breadcrumb_path?: string | null;
  slug?: string | null;
  parent_id?: string | null;
}

/**
 * Built once from a flat list of leaves, so that lookups by path need not scan it.
 */
export interface ChannelTaxonomyIndex {
  channelId: string;
  channelName: string;
  leaves: TaxonomyLeaf[];
  /** By "2:water": the depth from 0, and the segment in lower case. */
  leavesByDepthSegment: Map<string, TaxonomyLeaf[]>;
  /** The sorted names directly below a path. */
  siblingsByParentPath: Map<string, string[]>;
  fetchedAt: number;
}

/**
 * The separator is a character that names don't normally contain, so two different paths don't
 * share a key. Case is kept here, unlike in the keys by depth.
 */
export const pathKey = (segments: readonly string[], depth: number) => segments.slice(0, depth).join('\0');

/**
 * Splits only at a slash with a space on both sides, so "Snacks/Sweets" stays one step. Blank
 * steps are dropped.
 */
export const parseBreadcrumbPath = (path: string | null | undefined): string[] =>
  (path ?? '').split(' / ').flatMap((segment) => segment.trim() || []);

/**
 * Files each leaf under every step of its path: "Groceries / Drinks / Water" goes under
 * "0:groceries", "1:drinks" and "2:water", and each step is noted as a child of the path before
 * it.
 */
export function buildChannelTaxonomyIndex(
  channelId: string,
  channelName: string,
  leaves: TaxonomyLeaf[],
  fetchedAt: number,
): ChannelTaxonomyIndex {
  const byDepth = new Map<string, Map<string, TaxonomyLeaf>>();
  const siblings = new Map<string, Set<string>>();
  for (const leaf of leaves) {
    const crumbs = parseBreadcrumbPath(leaf.breadcrumb_path);
    // A leaf without a path stands at the top level under its own name.
    const segments = crumbs.length > 0 ? crumbs : [leaf.name];
    segments.forEach((segment, depth) => {
      const [key, parent] = [`${depth}:${segment.toLowerCase()}`, pathKey(segments, depth)];
      const found = byDepth.get(key) ?? new Map();
      // Keyed by id, so a leaf that is listed twice appears once, in its first copy.
      byDepth.set(key, found.set(leaf.id, found.get(leaf.id) ?? leaf));
      siblings.set(parent, (siblings.get(parent) ?? new Set<string>()).add(segment));
    });
  }
  const sorted = (names: Set<string>) => [...names].sort((a, b) => a.localeCompare(b));
  return {
    channelId,
    channelName,
    leaves,
    leavesByDepthSegment: new Map([...byDepth].map(([key, found]) => [key, [...found.values()]])),
    siblingsByParentPath: new Map([...siblings].map(([parent, names]) => [parent, sorted(names)])),
    fetchedAt,
  };
}

export const leafLabel = (leaf: TaxonomyLeaf): string => leaf.breadcrumb_path || leaf.name;
