export { MerchantTeam as default } from '#features/merchant/team/merchant-team.tsx';
