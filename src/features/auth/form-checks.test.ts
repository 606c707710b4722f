/*
 * Checks the messages of the form checks in one table, each row pairing a result with the text
 * expected, or undefined for a form that may be sent. Several inputs have more than one fault,
 * which pins the order of the checks.
 */
import { expect, test } from 'vitest';
import {
  checkForcedChange,
  checkPasscode,
  checkPasscodeChange,
  checkPasswordChange,
  checkPhone,
  checkProfile,
} from './form-checks.ts';

/**
 * The confirmation matches unless a third argument is given.
 */
const change = (current: string, next: string, confirmation = next) => ({ current, next, confirmation });

// '244 812' has six digits and fails, '244 8127' has seven and passes. 'short' with an empty
// confirmation must report the length, not the mismatch.
test.each([
  [checkPhone(' '), 'Mobile number is required'],
  [checkPhone('244 812'), 'Enter a valid mobile number'],
  [checkPhone('244 8127'), undefined],
  [checkPasscode(''), 'Passcode is required'],
  [checkPasscode('12345a'), 'Passcode must be 6 digits'],
  [checkForcedChange(change('468024', '')), 'Please enter a new 6-digit passcode'],
  [checkForcedChange(change('468024', '468024', '111111')), 'New passcodes do not match'],
  [checkForcedChange(change('468024', '468024')), 'New passcode must be different from current passcode'],
  [checkPasscodeChange(change('46802', '')), 'Current passcode must be 6 digits'],
  [checkPasscodeChange(change('468024', '13579')), 'New passcode must be 6 digits'],
  [checkPasswordChange(change('old', 'short', '')), 'New password must be at least 6 characters'],
  [checkPasswordChange(change('old', 'longer', 'Longer')), 'New passwords do not match'],
  [checkProfile({ username: ' ab ', email: '' }), 'Username must be at least 3 characters'],
  [checkProfile({ username: 'ama', email: 'ama@shop' }), 'Please enter a valid email address'],
  [checkProfile({ username: 'ama', email: '' }), undefined],
])('a form names its first fault only (%#)', (found, expected) => expect(found).toBe(expected));
