import { FilterChip, HorizontalCarouselScrollView, type OneOfProps } from '#ui/index.ts';

type ChipsProps<Id extends string> = Omit<OneOfProps<Id>, 'onChange'> & { onChange(id: NoInfer<Id>): void };

export const Chips = <Id extends string>({ label, options, value, disabled, onChange }: ChipsProps<Id>) => (
  <HorizontalCarouselScrollView role="group" aria-label={label}>
    {options.map(({ id, label, count }) => (
      <FilterChip key={id} {...{ label, count, disabled }} selected={id === value} onPress={() => onChange(id)} />
    ))}
  </HorizontalCarouselScrollView>
);
