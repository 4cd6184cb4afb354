import type { Phrases } from './phrases'

/** Risk levels, dispositions and states. */
export const codes: Phrases = {
  LOW: { fr: 'Faible', pt: 'BAIXO', zh: '低' },
  MEDIUM: { fr: 'Moyen', pt: 'MÉDIO', zh: '中' },
  HIGH: { fr: 'Élevé', pt: 'ALTO', zh: '高' },
  CRITICAL: { fr: 'Critique', pt: 'CRÍTICO', zh: '危急' },
  Critical: { fr: 'Critique', pt: 'Crítico', zh: '危急' },
  High: { fr: 'Élevé', pt: 'Alto', zh: '高' },
  Medium: { fr: 'Moyen', pt: 'Médio', zh: '中' },
  Low: { fr: 'Faible', pt: 'Baixo', zh: '低' },
  Released: { fr: 'Autorisé à poursuivre', pt: 'Autorizado a prosseguir', zh: '已放行' },
  'Released — no condition': {
    fr: 'Autorisé à poursuivre — sans condition',
    pt: 'Autorizado a prosseguir — sem condições',
    zh: '已放行 — 无附加条件',
  },
  'Released — under follow-up': {
    fr: 'Autorisé à poursuivre — sous suivi',
    pt: 'Autorizado a prosseguir — em acompanhamento',
    zh: '已放行 — 随访中',
  },
  Referred: { fr: 'Orienté', pt: 'Encaminhado', zh: '已转诊' },
  Isolated: { fr: 'Isolé', pt: 'Isolado', zh: '已隔离' },
  'Deceased at POE': { fr: 'Décédé au PdE', pt: 'Falecido no PdE', zh: '在口岸死亡' },
  'Case Status': { fr: 'Statut du cas', pt: 'Estado do caso', zh: '病例状态' },
  'Sync Status': { fr: 'État de la synchronisation', pt: 'Estado da sincronização', zh: '同步状态' },
  Welcome: { fr: 'Bienvenue', pt: 'Bem-vindo', zh: '欢迎' },
}
