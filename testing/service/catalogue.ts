import type { Bootstrap, Model, ModelProfile, Plan } from './contract.ts';

const auto: Model = {
  value: 'auto',
  label: 'Auto',
  defaultEnabled: true,
  supportsImages: true,
  maxImages: 8,
  maxContextTokens: 200_000,
  catalogSource: 'platform',
};

const cedar: Model = {
  value: 'cedar',
  label: 'Cedar',
  defaultEnabled: true,
  supportsImages: true,
  maxImages: 8,
  maxContextTokens: 1_000_000,
  defaultContextTokens: 200_000,
  reasoning: true,
  effortControl: 'reasoning',
  reasoningEfforts: ['low', 'medium', 'high'],
  defaultReasoningEffort: 'medium',
  contextWindowOptions: [
    { value: '200k', label: '200K' },
    { value: '1m', label: '1M' },
  ],
  catalogSource: 'platform',
  provider: 'stand-in',
  providerModelId: 'cedar',
};

const birch: Model = {
  value: 'birch',
  label: 'Birch',
  defaultEnabled: true,
  maxContextTokens: 128_000,
  catalogSource: 'platform',
  provider: 'stand-in',
  providerModelId: 'birch',
};

const alder: Model = {
  value: 'alder',
  label: 'Alder',
  defaultEnabled: false,
  maxContextTokens: 64_000,
  catalogSource: 'platform',
  provider: 'stand-in',
  providerModelId: 'alder',
};

const codex: Model = {
  value: 'codex:maple',
  label: 'Maple (Codex)',
  defaultEnabled: true,
  supportsImages: true,
  maxImages: 4,
  maxContextTokens: 256_000,
  reasoning: true,
  effortControl: 'verbosity',
  reasoningEfforts: ['low', 'medium', 'high'],
  defaultReasoningEffort: 'medium',
  gatewayId: 'codex',
  availableGatewayIds: ['codex'],
  requiresGatewayAuth: true,
  catalogSource: 'gateway',
  provider: 'codex',
  providerModelId: 'maple',
};

const effort: ModelProfile['options'][number] = {
  key: 'effort',
  label: 'Effort',
  values: [
    { value: 'low', label: 'Low' },
    { value: 'medium', label: 'Medium', default: true },
    { value: 'high', label: 'High' },
  ],
};

export function createBootstrap(dashboardUrl: string): Bootstrap {
  return structuredClone({
    models: [auto, cedar, birch, alder, codex],
    modelProfiles: [
      profile(auto, 'Chooses a model for each message.'),
      profile(cedar, 'Thorough, for larger pieces of work.', [
        {
          key: 'thinking',
          label: 'Thinking',
          values: [
            { value: 'off', label: 'Off' },
            { value: 'on', label: 'On', default: true },
          ],
        },
        effort,
        {
          key: 'context',
          label: 'Context',
          values: [
            { value: '200k', label: '200K', default: true },
            { value: '1m', label: '1M' },
          ],
        },
      ]),
      profile(birch, 'Quick, for small questions.'),
      profile(alder, 'Small and cheap.'),
      profile(codex, 'Runs on your own Codex account.', [effort]),
    ],
    gateways: [
      {
        id: 'codex',
        label: 'OpenAI Codex',
        catalogSource: 'gateway',
        authStrategy: 'chatgpt',
        description: 'Use the Codex models of your own account.',
      },
    ],
    auth: { dashboardUrl },
  } satisfies Bootstrap);
}

export function createPlans(): Plan[] {
  return [
    {
      id: 'free',
      name: 'Free',
      badge: 'available',
      action: 'contact',
      description: 'To look around.',
      priceUsd: 0,
      includedBalanceUsd: 1,
    },
    {
      id: 'pro',
      name: 'Pro',
      badge: 'current',
      action: 'current',
      description: 'For daily work.',
      priceUsd: 20,
      includedBalanceUsd: 20,
    },
    {
      id: 'team',
      name: 'Team',
      badge: 'recommended',
      action: 'upgrade',
      description: 'For people who work together.',
      priceUsd: 60,
      includedBalanceUsd: 70,
    },
  ];
}

/** The model that answers for a requested model value such as "auto" or "cedar?context=1m". */
export function answeringModel(requested: string, models: Model[]) {
  const [base, query] = requested.split('?', 2);
  const value = base === 'auto' || !base ? cedar.value : base;
  const model = models.find(entry => entry.value === value);
  const [, amount, unit] = /^([\d.]+)([km]?)$/i.exec(new URLSearchParams(query).get('context') ?? '') ?? [];
  const chosen = Number(amount) * ({ k: 1_000, m: 1_000_000 }[unit?.toLowerCase() ?? ''] ?? 1);
  const largest = model?.maxContextTokens ?? 200_000;
  const contextWindowTokens =
    chosen > 0 ? Math.min(chosen, largest) : (model?.defaultContextTokens ?? largest);
  return { value, contextWindowTokens };
}

function profile(model: Model, description: string, options: ModelProfile['options'] = []): ModelProfile {
  return {
    id: model.value,
    label: model.label,
    value: model.value,
    defaultModel: model.value,
    description,
    models: [model],
    options,
    maxContextTokens: model.maxContextTokens,
    supportsImages: model.supportsImages,
    maxImages: model.maxImages,
    reasoning: model.reasoning,
  };
}
