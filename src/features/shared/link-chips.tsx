import { FilterChip, HorizontalCarouselScrollView, type IconName } from '#ui/index.ts';

interface Link {
  key: string;
  label: string;
  icon: IconName;
  onPress(): void;
}

/** The ways from a page to those beside it, which have no entry in the menu. */
export const LinkChips = ({ label, links }: { label: string; links: readonly Link[] }) => (
  <nav aria-label={label} style={{ minWidth: 0 }}>
    <HorizontalCarouselScrollView>
      {links.map(({ key, ...link }) => (
        <FilterChip key={key} {...link} />
      ))}
    </HorizontalCarouselScrollView>
  </nav>
);
