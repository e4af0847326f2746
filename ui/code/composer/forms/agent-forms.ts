/*
 * Checks form data of unknown shape and rebuilds it as a question form or a connection offer. The
 * two exported readers answer undefined when a required part is missing. The readers of list
 * entries answer an array of one or none for flatMap to join, so a malformed entry drops out
 * without losing its neighbours. Properties that aren't named here don't reach the result.
 */
import type { AgentForm, FormField } from '@varnok/desktop/shared/session-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { asItIs } from '../../turns/permission-prompt';

/** A tool connection that an agent proposes. */
export interface ConnectionOffer {
  name: string;
  /** "local" runs a program on this computer; any other reaches a server. */
  type?: string;
  /** Command or server address, to be read. */
  target: string;
  reason?: string;
  variables: { name: string; set: boolean }[];
}

export type QuestionFormRecord = Pick<AgentForm, 'id' | 'subagent' | 'fields'> & { title: string };

export function readAgentForm(form: unknown): QuestionFormRecord | undefined {
  // An empty list of fields passes, and so does one whose entries all drop out: the record then
  // has no fields.
  if (!isPlainObject(form) || typeof form.id !== 'string' || !Array.isArray(form.fields)) return undefined;
  return {
    id: form.id,
    subagent: optionalString(form.subagent),
    title: optionalString(form.title) ?? 'Question',
    fields: form.fields.flatMap(readField),
  };
}

/**
 * Only the key is required. A missing type counts as "string", and the flags need a literal true,
 * so 1 or "true" reads as false. The default passes on unchecked.
 */
function readField(field: unknown): FormField[] {
  if (!isPlainObject(field) || typeof field.key !== 'string') return [];
  const { options, when } = field;
  return [
    {
      key: field.key,
      type: optionalString(field.type) ?? 'string',
      title: optionalString(field.title),
      description: optionalString(field.description),
      options: Array.isArray(options) ? options.flatMap(readOption) : undefined,
      default: field.default,
      custom: field.custom === true,
      required: field.required === true,
      hidden: field.hidden === true,
      minimum: optionalNumber(field.minimum),
      maximum: optionalNumber(field.maximum),
      minItems: optionalNumber(field.minItems),
      maxItems: optionalNumber(field.maxItems),
      when: Array.isArray(when) ? when.flatMap(readCondition) : undefined,
    },
  ];
}

function readOption(option: unknown): NonNullable<FormField['options']> {
  if (!isPlainObject(option) || typeof option.label !== 'string') return [];
  return [{ label: option.label, value: option.value, description: optionalString(option.description) }];
}

/**
 * A condition without an operator compares with "eq"; its value passes on unchecked.
 */
function readCondition(condition: unknown): NonNullable<FormField['when']> {
  if (!isPlainObject(condition) || typeof condition.key !== 'string') return [];
  return [{ key: condition.key, value: condition.value, op: optionalString(condition.op) ?? 'eq' }];
}

/**
 * A numeric string such as "3" isn't converted and counts as missing.
 */
function optionalNumber(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined;
}

export function readConnectionOffer(form: unknown): ConnectionOffer | undefined {
  // The id's prefix and the kind in the metadata must both match, so a form with only one of them
  // is no offer.
  if (!isPlainObject(form) || typeof form.id !== 'string' || !form.id.startsWith('varnok-connection:'))
    return undefined;
  const { metadata } = form;
  if (!isPlainObject(metadata) || metadata.kind !== 'varnok-connection' || !isPlainObject(metadata.connection)) {
    return undefined;
  }
  const { name, target, type, reason, variables } = metadata.connection;
  if (typeof name !== 'string' || typeof target !== 'string') return undefined;
  return {
    name,
    target: asItIs(target),
    type: optionalString(type),
    reason: optionalString(reason),
    variables: Array.isArray(variables) ? variables.flatMap(readVariable) : [],
  };
}

/**
 * Keeps the name and whether it is set; a value sent along with the variable isn't carried over.
 */
function readVariable(variable: unknown): ConnectionOffer['variables'] {
  if (!isPlainObject(variable) || typeof variable.name !== 'string') return [];
  return [{ name: variable.name, set: variable.set === true }];
}
