// How a customer is named and described in a list.
import type { Customer } from '#services/customers/types.ts';

export const isInstitutionParty = (customer: Customer): boolean => customer.party_type === 'institution';

export const getCustomerDisplayName = (customer: Customer): string =>
  isInstitutionParty(customer)
    ? customer.institution_name || customer.name || 'Institution'
    : customer.name || 'Customer';

export const getCustomerEmployerLabel = (customer: Customer): string | null =>
  customer.party_type === 'person' ? customer.employer_institution_name : null;

export const getCustomerDepartmentLabel = ({ department_name, institution_is_branch }: Customer): string | null =>
  department_name && `${institution_is_branch ? 'Branch' : 'Department'}: ${department_name}`;
