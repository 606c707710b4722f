// How a customer is named and described in a list.
import type { Customer } from '#services/customers/types.ts';

export const isInstitutionParty = (customer: Customer): boolean => customer.party_type === 'institution';

/**
 * A missing or empty `party_type` counts as a person, while `isInstitutionParty` needs the exact
 * value.
 */
export const isPersonParty = ({ party_type }: Customer): boolean => (party_type || 'person') === 'person';

export const getCustomerPartyBadge = (customer: Customer): string | null =>
  isInstitutionParty(customer) ? 'Institution' : null;

/**
 * Names are trimmed before they are compared with nothing, so an `institution_name` of spaces
 * falls through to `name`, and a blank `name` to the fixed word.
 */
export const getCustomerDisplayName = (customer: Customer): string =>
  isInstitutionParty(customer)
    ? customer.institution_name?.trim() || customer.name.trim() || 'Institution'
    : customer.name.trim() || 'Customer';

export const getCustomerEmployerLabel = (customer: Customer): string | null =>
  (isPersonParty(customer) && customer.employer_institution_name?.trim()) || null;

/**
 * An empty `department_name` comes back as '' and not as null.
 */
export const getCustomerDepartmentLabel = ({ department_name, institution_is_branch }: Customer): string | null =>
  department_name && `${institution_is_branch ? 'Branch' : 'Department'}: ${department_name}`;
