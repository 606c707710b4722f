/*
 * Lets a sign-up step pick a country from a searchable list, and words a failed location request
 * for display. The select itself deals in country codes, while callers pass and receive whole
 * Country objects.
 */
import { dotted, errorMessage } from '#lib/values.ts';
import { LocationPermissionDeniedError, locationPermissionHelpText } from '#platform/capabilities/location.ts';
import type { Country } from '#services/settings/settings-service.ts';
import { SearchableSelect } from '#ui/index.ts';

interface CountrySelectProps {
  countries: Country[];
  chosen: Country | undefined;
  error?: string;
  onChange(country: Country): void;
}

/**
 * Only null leaves the tax out: a rate of 0 still reads "0% tax", which a plain truthiness test
 * would drop.
 */
const termsOf = ({ currency_code, tax_rate }: Country) =>
  dotted(currency_code && `Prices in ${currency_code}`, tax_rate !== null && `${tax_rate}% tax`);

export function CountrySelect({ countries, chosen, error, onChange }: CountrySelectProps) {
  return (
    <SearchableSelect
      label="Country"
      placeholder="Select a country"
      searchPlaceholder="Search countries"
      emptyText="No country matches your search"
      hint={chosen && termsOf(chosen)}
      error={error}
      options={countries.map(({ code, name }) => ({ id: code, label: name }))}
      value={chosen?.code ?? null}
      onChange={(code) => {
        // Turns the code back into its country; a code that is not in the list is ignored.
        const country = countries.find((candidate) => candidate.code === code);
        if (country) onChange(country);
      }}
    />
  );
}

export const locationFailure = (error: unknown): string =>
  error instanceof LocationPermissionDeniedError
    ? locationPermissionHelpText()
    : errorMessage(error, 'Unable to capture location');
