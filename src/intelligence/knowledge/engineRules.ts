/*
 * Supplies the numbers and hard rules that the scoring works with, as plain data without logic.
 * The formula's constants are read by the scoring layers, for example syndrome_bonus_match by
 * withSyndromeBonus, while the triage overrides are evaluated by fireOverrides. Principles,
 * descriptions and sorting notes are prose: changing them changes no score. Signs differ between
 * the parts: the formula's penalties are written as negative numbers, but the points under
 * penalize_diseases are positive and subtracted when a rule fires.
 */
import type { EngineRules } from './knowledgeTypes'

/**
 * Overrides that fire together add up; priority doesn't pick one. Fever, bleeding and
 * rodent_exposure fire the first two rules, giving cchf 18 + 14 = 32 and ebola_virus_disease 18 +
 * 10 = 28. Fever with rash_vesicular_pustular and rash_face_first gives smallpox 16 + 30 = 46 and
 * takes 10 from measles; of the levels "high" and "critical" the higher one wins. Entries in
 * and_any may be symptoms or exposures. The rule with applies_to_tiers concerns ranked results, so
 * fireOverrides passes over it. The bands run from the highest min_score down to 0, so no score
 * from 0 up falls outside them.
 */
export const engineRules: EngineRules = {
  name: 'ROR-URA Unified Explainable Matcher v3',
  ranking_principles: [
    'Gate each disease on its strongest hallmark or syndrome requirement; a failed gate is a hard exclusion.',
    'Reward signature symptoms more than generic ones such as headache or fatigue.',
    'Boost a disease when the exposure history or a known outbreak supports it.',
    'Penalise contradictions when conflicting symptoms are confirmed absent.',
    'Promote high-consequence IHR diseases on red-flag patterns, even where symptoms overlap with common illness.',
    'Fire triage overrides as hard rules before any disease is scored.',
    'Apply absent-symptom penalties only to mandatory hallmarks with a sensitivity of at least 0.80.',
  ],
  formula: {
    description:
      'final_score = gate_score + symptom_score + exposure_score + syndrome_bonus + outbreak_bonus + vaccination_modifier + onset_modifier + absent_hallmark_penalty + contradiction_penalty + override_boost',
    gate_pass_bonus: 12,
    gate_soft_fail_penalty: -18,
    gate_hard_fail_penalty: -60,
    syndrome_bonus_match: 8,
    outbreak_bonus_default: 15,
    documented_valid_vaccination_reduction_default: -8,
    strong_documented_vaccination_reduction: -14,
    contradiction_penalty_default: -6,
    absent_mandatory_hallmark_penalty: -12,
    max_score_cap: 100,
    min_score_floor: 0,
    absent_penalise_only_if_sensitivity_gte: 0.8,
  },
  normalization: {
    rank_to_probability_like_percent:
      "A disease's share of the summed scores, shown as a percentage: it compares the suspicions with one another and is not a clinical probability.",
    confidence_bands: [
      {
        band: 'very_high',
        min_score: 70,
        color: '#DC3545',
        poe_action: 'MANDATORY_ISOLATION_AND_IHR_NOTIFICATION',
      },
      { band: 'high', min_score: 55, color: '#E85D04', poe_action: 'SECONDARY_REFERRAL_URGENT' },
      { band: 'moderate', min_score: 40, color: '#FFC107', poe_action: 'SECONDARY_REFERRAL' },
      { band: 'low', min_score: 25, color: '#17A2B8', poe_action: 'DOCUMENT_AND_MONITOR' },
      { band: 'minimal', min_score: 0, color: '#6C757D', poe_action: 'STANDARD_PRECAUTIONS' },
    ],
    minimum_data_rule:
      'With fewer than two symptoms and no exposure the confidence is minimal, whatever the score.',
  },
  triage_overrides: [
    {
      rule_id: 'override_vhf_red_flag',
      priority: 1,
      description: 'Fever + any haemorrhage + any relevant exposure = VHF protocol — highest POE emergency',
      when_all: ['fever', 'bleeding'],
      and_any: [
        'contact_body_fluids',
        'contact_dead_body',
        'healthcare_exposure',
        'rodent_exposure',
        'travel_from_outbreak_area',
        'funeral_or_burial_exposure',
      ],
      effect: {
        boost_diseases: {
          ebola_virus_disease: 18,
          marburg_virus_disease: 18,
          lassa_fever: 12,
          cchf: 18,
          yellow_fever: 8,
          rift_valley_fever: 8,
        },
        force_alert_level: 'critical',
        mandatory_actions: ['FULL_PPE', 'IMMEDIATE_ISOLATION', 'NOTIFY_IHR_FOCAL_POINT'],
      },
    },
    {
      rule_id: 'override_any_haemorrhage_fever_no_exposure',
      priority: 2,
      description:
        'Fever + any spontaneous haemorrhage even without confirmed exposure = VHF screening pathway',
      when_all: ['fever'],
      and_any: ['bleeding', 'bleeding_gums_or_nose', 'bloody_sputum', 'petechial_or_purpuric_rash'],
      effect: {
        boost_diseases: {
          ebola_virus_disease: 10,
          marburg_virus_disease: 10,
          cchf: 14,
          dengue_severe: 12,
          yellow_fever: 8,
        },
        force_alert_level: 'critical',
      },
    },
    {
      rule_id: 'override_acute_flaccid_paralysis',
      priority: 3,
      description:
        'ANY acute flaccid paralysis = mandatory AFP/polio escalation regardless of all other findings',
      when_any: ['paralysis_acute_flaccid'],
      effect: {
        boost_diseases: { polio: 35 },
        force_alert_level: 'critical',
        mandatory_actions: ['NOTIFY_WHO_AFP_SURVEILLANCE', 'STOOL_SPECIMENS_X2'],
      },
    },
    {
      rule_id: 'override_meningitis_triad',
      priority: 4,
      description: 'Fever + stiff neck = bacterial meningitis/septicaemia — minutes matter',
      when_all: ['fever', 'stiff_neck'],
      effect: {
        boost_diseases: { meningococcal_meningitis: 20 },
        force_alert_level: 'critical',
        mandatory_actions: ['EMERGENCY_MEDICAL_REFERRAL', 'IV_ANTIBIOTICS_WITHOUT_DELAY'],
      },
    },
    {
      rule_id: 'override_vesiculopustular_rash',
      priority: 5,
      description: 'Vesicular/pustular rash = mpox/smallpox pathway',
      when_any: ['rash_vesicular_pustular', 'mucosal_lesions'],
      effect: {
        boost_diseases: { smallpox: 16 },
        penalize_diseases: { measles: 10, rubella: 10 },
        force_alert_level: 'high',
      },
    },
    {
      rule_id: 'override_smallpox_pustular_centrifugal',
      priority: 6,
      description:
        'Pustular centrifugal rash (face/palms/soles > trunk) + fever = GLOBAL BIOLOGICAL EMERGENCY until excluded',
      when_all: ['fever', 'rash_vesicular_pustular', 'rash_face_first'],
      effect: {
        boost_diseases: { smallpox: 30 },
        force_alert_level: 'critical',
        mandatory_actions: ['MAXIMUM_ISOLATION', 'IMMEDIATE_IHR_WHO_NOTIFICATION', 'BIOTERRORISM_PROTOCOL'],
      },
    },
    {
      rule_id: 'override_watery_diarrhea_dehydration',
      priority: 7,
      description: 'Profuse watery diarrhoea OR severe dehydration = cholera protocol immediately',
      when_any: ['watery_diarrhea', 'rice_water_diarrhea', 'severe_dehydration'],
      effect: {
        boost_diseases: { cholera: 18, awd_non_cholera: 8 },
        force_alert_level: 'high',
        mandatory_actions: ['AGGRESSIVE_REHYDRATION', 'ISOLATE_ENTERIC_PRECAUTIONS'],
      },
    },
    {
      rule_id: 'override_rabies_pathognomonic',
      priority: 8,
      description: 'Hydrophobia = rabies until excluded — virtually 100% fatal once symptomatic',
      when_any: ['hydrophobia'],
      effect: {
        boost_diseases: { rabies: 50 },
        force_alert_level: 'critical',
        mandatory_actions: ['EMERGENCY_REFERRAL', 'ASSESS_BITE_HISTORY', 'PEP_EVALUATION'],
      },
    },
    {
      rule_id: 'override_skin_eschar',
      priority: 9,
      description:
        'Painless black necrotic skin ulcer = anthrax or rickettsia — bioterrorism consideration if cluster',
      when_any: ['skin_eschar'],
      effect: {
        boost_diseases: { anthrax_cutaneous: 30 },
        force_alert_level: 'high',
        mandatory_actions: ['SECONDARY_REFERRAL', 'BIOTERRORISM_ASSESSMENT_IF_CLUSTER'],
      },
    },
    {
      rule_id: 'override_ihr_annex2_any_match',
      priority: 10,
      description: 'Any IHR Tier 1 disease in top 3 results = mandatory public health notification',
      applies_to_tiers: ['tier_1_ihr_critical', 'tier_2_ihr_annex2'],
      effect: {
        force_alert_level: 'critical',
        mandatory_actions: ['NOTIFY_IHR_NATIONAL_FOCAL_POINT', 'DOCUMENT_IN_SURVEILLANCE_SYSTEM'],
      },
    },
  ],
  output_sorting: [
    'Order the diseases by final score, highest first.',
    'Between equal scores, the more urgent priority tier comes first.',
    'Between equal tiers, the disease with more matched hallmarks comes first.',
    'Always show the officer why a disease is listed: its matched signs, exposures and score terms.',
    'Never drop a high-consequence disease from the results because a common illness scores higher.',
  ],
}
