/*
 * Draws a choice of one among several as a row of chips, with the chosen id held by the caller.
 */
import { FilterChip, HorizontalCarouselScrollView, MetaTitle, type OneOfProps, Stack } from '#ui/index.ts';

interface ChipsProps<Id extends string> extends Omit<OneOfProps<Id>, 'onChange'> {
  /**
   * `NoInfer` keeps the handler from taking part in inferring `Id`, so the other props decide it.
   */
  onChange(id: NoInfer<Id>): void;
  /** Writes the label above, where several rows stand together. */
  titled?: boolean;
}

/**
 * A press on the selected chip calls `onChange` again with the same id.
 */
export function Chips<Id extends string>({ label, options, value, disabled, onChange, titled }: ChipsProps<Id>) {
  const chips = (
    <HorizontalCarouselScrollView role="group" aria-label={label}>
      {options.map(({ id, label, count }) => (
        <FilterChip
          key={id}
          label={label}
          count={count}
          disabled={disabled}
          selected={id === value}
          onPress={() => onChange(id)}
        />
      ))}
    </HorizontalCarouselScrollView>
  );
  if (!titled) return chips;
  return (
    <Stack gap="xs">
      <MetaTitle>{label}</MetaTitle>
      {chips}
    </Stack>
  );
}
